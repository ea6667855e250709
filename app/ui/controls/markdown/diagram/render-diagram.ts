import { uiLimits } from '../../../../../common/blocks/limits.ts';
import { keepNewest } from '../../../../../common/keep-newest.ts';
import { markdownSanitizer } from '../markdown-html.ts';

export type DiagramTheme = 'light' | 'dark';

const maxDrawings = 60;
const drawings = new Map<string, string>();
let queue: Promise<unknown> = Promise.resolve();
let drawn = 0;

/** What a diagram's own settings may not change. */
const fixedSettings = [
  'secure',
  'securityLevel',
  'startOnLoad',
  'maxTextSize',
  'maxEdges',
  'suppressErrorRendering',
  'dompurifyConfig',
  'themeCSS',
  'themeVariables',
  'fontFamily',
  'altFontFamily',
];

export function cachedDiagram(source: string, theme: DiagramTheme): string | undefined {
  return drawings.get(`${theme}:${source}`);
}

/** Sanitised SVG. The library has one set-up for all, so drawings are made one at a time. */
export async function renderDiagram(source: string, theme: DiagramTheme): Promise<string> {
  const cached = cachedDiagram(source, theme);
  if (cached) return cached;
  if (source.length > uiLimits.mermaidChars) throw new Error('Diagram too large');
  const drawing = queue.then(() => draw(source, theme));
  queue = drawing.catch(() => {});
  const svg = await drawing;
  drawings.set(`${theme}:${source}`, svg);
  keepNewest(drawings, maxDrawings);
  return svg;
}

async function draw(source: string, theme: DiagramTheme): Promise<string> {
  const { default: mermaid } = await import('mermaid');
  mermaid.initialize({
    startOnLoad: false,
    securityLevel: 'strict',
    secure: fixedSettings,
    suppressErrorRendering: true,
    theme: theme === 'dark' ? 'dark' : 'neutral',
    fontFamily: getComputedStyle(document.documentElement).getPropertyValue('--font') || 'sans-serif',
  });
  const { svg } = await mermaid.render(`ot-mermaid-${++drawn}`, source, {
    availableWidth: Math.min(innerWidth - 96, 660),
  });
  const clean = markdownSanitizer.sanitize(svg, {
    USE_PROFILES: { svg: true, svgFilters: true },
    FORBID_TAGS: ['foreignObject', 'script', 'a'],
    FORBID_ATTR: ['href', 'xlink:href'],
    RETURN_DOM_FRAGMENT: true,
  });
  if (!clean?.firstElementChild) throw new Error('The diagram is empty');
  return new XMLSerializer().serializeToString(clean.firstElementChild);
}
