import { asNumber, asObjects, asText, type JsonObject } from '../json.ts';
import type { Box } from './hands.ts';

/** An element of a window, as programs describe theirs for people who don't see the screen. */
export interface UiNode {
  /** Depth. */
  d: number;
  /** Where its parent stands in the same list; -1 for the first. */
  p: number;
  rid: string;
  role: string;
  name?: string;
  /** The name that its program gave it for machines. */
  aid?: string;
  cls?: string;
  rect?: Box;
  disabled?: true;
  offscreen?: true;
  focused?: true;
  selected?: true;
  /** What can be done with it, such as "invoke" or "value". */
  patterns: string[];
  value?: string | number;
  /** It holds more than `value` says. */
  cut?: true;
  /** It takes several lines. */
  multiline?: true;
  /** It takes a password: its value stays with its program. */
  secret?: true;
  /** It stands in a page of ours. Told on Linux. */
  ours?: true;
  toggle?: string;
  expand?: string;
}

const flags = ['disabled', 'offscreen', 'focused', 'selected', 'secret', 'cut', 'multiline', 'ours'] as const;
const texts = ['name', 'aid', 'cls', 'toggle', 'expand'] as const;

/** From another program: what is of the wrong kind counts as absent. */
export function readNodes(value: unknown): UiNode[] {
  return asObjects(value).flatMap((item) => {
    const [rid, role] = [asText(item.rid), asText(item.role)];
    return rid && role ? [{ ...readNode(item), rid, role }] : [];
  });
}

function readNode(item: JsonObject): Omit<UiNode, 'rid' | 'role'> {
  const { value } = item;
  const rect = readBox(item.rect);
  return {
    d: asNumber(item.d) ?? 0,
    p: asNumber(item.p) ?? -1,
    ...Object.fromEntries(texts.filter((key) => typeof item[key] === 'string').map((key) => [key, item[key]])),
    ...Object.fromEntries(flags.filter((key) => item[key] === true).map((key) => [key, true])),
    ...(rect && { rect }),
    patterns: Array.isArray(item.patterns) ? item.patterns.filter((pattern) => typeof pattern === 'string') : [],
    ...((typeof value === 'string' || typeof value === 'number') && { value }),
  };
}

export function readBox(value: unknown): Box | undefined {
  if (!Array.isArray(value) || value.length !== 4 || !value.every(Number.isFinite)) return undefined;
  const [x, y, width, height] = value;
  return [x, y, width, height];
}
