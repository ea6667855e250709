import type { PickedElement } from '../../../common/desktop/web-tab-record.ts';
import { asNumber, asObject, asText, type JsonObject } from '../../../common/json.ts';
import { brief } from '../../../common/text/cut-text.ts';

const furthest = 1_000_000;
const mostStyles = 14;
const mostParents = 2;
const edges = ['top', 'right', 'bottom', 'left'] as const;

/** What the page says of the element that the person pointed at; nothing when it says too little. */
export function pickedElement(report: JsonObject): PickedElement | undefined {
  const text = (name: string, most: number) => {
    const shown = brief(asText(report[name]), most);
    return shown ? shown : undefined;
  };
  const selector = text('sel', 200);
  const tag = asText(report.tag).toLowerCase();
  const [x, y, width, height] = ['x', 'y', 'w', 'h'].map((name) => numberIn(report.box, name));
  if (!selector || !/^[a-z][a-z\d-]{0,40}$/.test(tag)) return undefined;
  if (x === undefined || y === undefined || !(width !== undefined && width >= 0)) return undefined;
  if (!(height !== undefined && height >= 0)) return undefined;

  const role = asText(report.role);
  const [atX, atY] = [numberIn(report.at, 'x'), numberIn(report.at, 'y')];
  const edge = edges.find((one) => one === report.edge);
  const styles = Object.entries(asObject(report.st)).flatMap(([name, value]) => {
    const shown = brief(asText(value), 60);
    return /^[a-z][a-z-]{0,31}$/.test(name) && shown ? [[name, shown] as const] : [];
  });
  const parents = (Array.isArray(report.par) ? report.par : [])
    .map((parent) => brief(asText(parent), 80))
    .filter(Boolean)
    .slice(0, mostParents);
  const [name, words, source] = [text('name', 80), text('text', 120), text('src', 160)];
  return {
    selector,
    tag,
    ...(/^[a-z]{1,40}$/i.test(role) && { role }),
    ...(name && { name }),
    ...(words && { text: words }),
    box: { x, y, width, height },
    ...(atX !== undefined && atY !== undefined && { at: { x: atX, y: atY } }),
    ...(edge && { edge }),
    styles: Object.fromEntries(styles.slice(0, mostStyles)),
    ...(source && { source }),
    ...(parents.length > 0 && { parents }),
  };
}

function numberIn(holder: unknown, name: string): number | undefined {
  const value = asNumber(asObject(holder)[name]);
  return value !== undefined && Math.abs(value) <= furthest ? Math.round(value * 10) / 10 : undefined;
}
