import { asNumber, asObject, asText, type JsonObject } from '../../../common/json.ts';
import { firstChars } from '../../../common/text/cut-text.ts';

/** What the person did in a page. */
export interface PersonInput {
  action: 'click' | 'type' | 'scroll' | 'move';
  /** In a frame of the page. */
  frame: boolean;
  /** Of the page itself only. */
  x?: number;
  y?: number;
  target?: { role?: string; name?: string; selector?: string };
}

const actions = ['click', 'type', 'scroll'] as const;

/** From what the page tells. An element's name may say again what stands in a secret field. */
export function readInput(report: JsonObject, isTop: boolean, redact: (text: string) => string): PersonInput {
  const action = actions.find((one) => one === report.e) ?? 'move';
  if (!isTop) return { action, frame: true };
  const [x, y] = [asNumber(report.x), asNumber(report.y)];
  const { role, name, sel } = asObject(report.target);
  const target = Object.entries({
    role: firstChars(asText(role), 40),
    name: firstChars(redact(asText(name)), 80),
    selector: firstChars(asText(sel), 100),
  }).filter(([, text]) => text);
  return {
    action,
    frame: false,
    ...(x !== undefined && { x }),
    ...(y !== undefined && { y }),
    ...(target.length > 0 && { target: Object.fromEntries(target) }),
  };
}
