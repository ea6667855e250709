import type { HandsRefusal } from '../../../common/desktop/hands.ts';
import { asNumber, isPlainObject, type JsonObject, tryParseJson } from '../../../common/json.ts';

export type HelperLine =
  | { kind: 'ready'; protocol: number; pid: number; dpiAware: boolean }
  | { kind: 'answer'; id: number; result: unknown }
  | ({ kind: 'refusal'; id: number } & HandsRefusal)
  | { kind: 'noise'; text: string };

export function parseHelperLine(text: string): HelperLine {
  const value = tryParseJson(text);
  if (!isPlainObject(value)) return { kind: 'noise', text };
  const { id, ready, protocol, pid, dpiAware } = value;
  if (ready === true) {
    return { kind: 'ready', protocol: asNumber(protocol) ?? 0, pid: asNumber(pid) ?? 0, dpiAware: dpiAware === true };
  }
  if (!Number.isInteger(id)) return { kind: 'noise', text };
  if (value.ok === true) return { kind: 'answer', id: Number(id), result: value.result };
  return { kind: 'refusal', id: Number(id), ...readRefusal(isPlainObject(value.error) ? value.error : {}) };
}

function readRefusal({ code, message, wheel }: JsonObject): HandsRefusal {
  const { turned, planned } = isPlainObject(wheel) ? wheel : {};
  const isCounted = Number.isInteger(turned) && Number.isInteger(planned);
  return {
    code: typeof code === 'string' ? code : 'internal',
    message: typeof message === 'string' && message ? message : 'The computer-use helper failed.',
    ...(isCounted && { wheel: { turned: Number(turned), planned: Number(planned) } }),
  };
}
