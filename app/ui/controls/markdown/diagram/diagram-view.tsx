import { useNearScreen } from '../../hooks/use-near-screen.ts';
import { BlockSkeleton, SourceFallback } from '../placeholders.tsx';
import type { DiagramTheme } from './render-diagram.ts';
import { cachedDiagram, renderDiagram } from './render-diagram.ts';
import './diagram-view.css';
import { useEffect, useRef, useState } from 'preact/hooks';

export function DiagramView({ source, closed }: { source: string; closed: boolean }) {
  const place = useRef<HTMLDivElement>(null);
  const theme = usePageTheme();
  const wanted = useNearScreen(place) && closed;
  // The drawing in the other theme stays until this one is ready.
  const [drawing, setDrawing] = useState<{ source: string; svg?: string }>();
  useEffect(() => {
    if (!wanted) return undefined;
    let current = true;
    void renderDiagram(source, theme)
      .catch(() => undefined)
      .then((svg) => current && setDrawing({ source, svg }));
    return () => void (current = false);
  }, [wanted, source, theme]);

  const done = drawing?.source === source ? drawing : undefined;
  const svg = closed ? (cachedDiagram(source, theme) ?? done?.svg) : undefined;
  return (
    <div ref={place}>
      {svg && <Drawing svg={svg} />}
      {!svg && done && <SourceFallback label="Diagram couldn't be displayed" source={source} lang="mermaid" />}
      {!svg && !done && <BlockSkeleton label="diagram" />}
    </div>
  );
}

/** As a picture, a drawing cannot style the page, cover it or take a click. */
function Drawing({ svg }: { svg: string }) {
  const [, , width, height] = /viewBox="([^"]*)"/.exec(svg)?.[1]?.split(' ').map(Number) ?? [];
  return (
    <div class="mermaid-block">
      <img alt="Diagram" width={width} height={height} src={`data:image/svg+xml,${encodeURIComponent(svg)}`} />
    </div>
  );
}

export function pageTheme(): DiagramTheme {
  return getComputedStyle(document.documentElement).colorScheme === 'dark' ? 'dark' : 'light';
}

export function usePageTheme(): DiagramTheme {
  const [theme, setTheme] = useState(pageTheme);
  useEffect(() => {
    const shade = new MutationObserver(() => setTheme(pageTheme()));
    shade.observe(document.documentElement, { attributeFilter: ['data-theme'] });
    return () => shade.disconnect();
  }, []);
  return theme;
}
