import type { ReportedPick } from './side-page.ts';
import type { SidePageParts } from './side-page-script.ts';

type Selectors = ReturnType<SidePageParts['elementSelectors']>;

/** An element that the person points at, for an agent that is to find it in the page's source. Runs in the page. */
export function describePick(
  element: Element,
  at: { x: number; y: number },
  { short, full, parentOf }: Selectors,
  { clipWords, elementName, elementRole, editorIn }: SidePageParts,
): ReportedPick {
  const looks = ['font-size', 'font-weight', 'line-height', 'color', 'background-color', 'padding', 'margin'];
  const more = ['border-radius', 'gap', 'display', 'opacity', 'box-shadow'];
  const plain = ['', '0px', 'none', 'normal', 'auto', 'rgba(0, 0, 0, 0)', '400', '1', 'block', 'inline'];
  const sources = ['data-insp-path', 'data-sentry-source-file', 'data-source', 'data-file', 'data-loc'];
  const tenth = (value: number) => Math.round(10 * value) / 10;

  const box = element.getBoundingClientRect();
  const text = clipWords(element.textContent, 120);
  const role = elementRole(element, editorIn);
  const name = role || element.hasAttribute('aria-label') ? clipWords(elementName(element), 80) : '';

  const computed = getComputedStyle(element);
  const styles: Record<string, string> = {};
  const keep = (look: string) => {
    const value = computed.getPropertyValue(look);
    if (!plain.includes(value)) styles[look] = clipWords(value, 60);
  };
  for (const look of [...looks, ...more]) keep(look);
  if (element instanceof SVGElement) for (const look of ['fill', 'stroke']) keep(look);
  if (styles.stroke) keep('stroke-width');
  const borders = computed.border ? ['border'] : ['border-top', 'border-right', 'border-bottom', 'border-left'];
  for (const border of borders) if (!computed.getPropertyValue(border).startsWith('0px')) keep(border);

  let source = '';
  for (let one: Element | null = element, level = 0; one && !source && level < 12; one = parentOf(one), level++) {
    source = sources.map((hint) => one?.getAttribute(hint)).find(Boolean) ?? '';
  }
  const parents: string[] = [];
  for (let one = parentOf(element); one && parents.length < 2 && !one.matches('body, html'); one = parentOf(one)) {
    const { width, height } = one.getBoundingClientRect();
    if (width >= 1 && height >= 1) parents.push(`${short(one)} ${Math.round(width)}×${Math.round(height)}`);
  }
  const away = { top: at.y - box.top, right: box.right - at.x, bottom: box.bottom - at.y, left: at.x - box.left };
  const [edge, distance = 0] =
    Object.entries(away).sort(([, one], [, other]) => Math.abs(one) - Math.abs(other))[0] ?? [];

  return {
    k: 'pick',
    sel: clipWords(full(element), 200),
    tag: element.tagName.toLowerCase(),
    ...(role && { role }),
    ...(name && name !== text && { name }),
    ...(text && { text }),
    box: { x: tenth(box.x), y: tenth(box.y), w: tenth(box.width), h: tenth(box.height) },
    at: { x: tenth(at.x), y: tenth(at.y) },
    ...(edge && distance >= -1 && distance <= 4 && { edge }),
    st: styles,
    ...(source && { src: clipWords(source, 160) }),
    ...(parents.length > 0 && { par: parents }),
  };
}
