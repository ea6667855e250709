import type { PeerAnswer } from '../../../common/devices/peer-answer.ts';
import { OstrelError, throwUnavailable } from '../../../common/errors.ts';
import { asNumber, asObject, asText, type JsonObject } from '../../../common/json.ts';
import { minuteMs, secondMs } from '../../../common/time/durations.ts';
import type { Services } from '../../services.ts';
import { checkGiven } from './check-given.ts';

const noWay = 'That PC cannot be reached from here.';

/** What the company's PC passes on between the PCs of two colleagues, which have no link with each other. */
const relayed = [
  'pane.put',
  'pane.remove',
  'side.pull',
  'side.pullPart',
  'side.input',
  'side.nav',
  'browser.pull',
  'browser.pullPart',
  'browser.input',
  'browser.navigate',
  'browser.takeover',
  'files.path',
];

/** Calls another PC of the company, through the company's own where there is no link. */
export async function callPc(
  { pcs, devices }: Services,
  pc: string,
  method: string,
  params: JsonObject,
  { signal, timeoutMs }: { signal?: AbortSignal; timeoutMs?: number } = {},
): Promise<PeerAnswer> {
  const linked = pcs.linked();
  if (linked.some(({ id }) => id === pc)) return devices.call(pc, method, params, { signal, timeoutMs });
  const [company] = pcs.ofCompany();
  if (!company || !relayed.includes(method)) throwUnavailable(noWay);
  const passing = timeoutMs === undefined ? {} : { timeoutMs };
  const limit = timeoutMs === undefined ? undefined : timeoutMs + 10 * secondMs;
  return devices.call(company.id, 'pane.relay', { to: pc, method, params, ...passing }, { signal, timeoutMs: limit });
}

/** Whoever calls through the company's PC calls as the person whose PC it is. */
export async function relayPaneCall(
  { pcs, devices }: Services,
  request: JsonObject,
  caller: string,
  signal: AbortSignal,
): Promise<unknown> {
  const colleague = (id: unknown) => pcs.linked().find((pc) => pc.id === id && pcs.memberAt(pc));
  const [from, to, method] = [colleague(caller), colleague(request.to), asText(request.method)];
  const person = from && pcs.memberAt(from);
  if (!person || !to || !relayed.includes(method)) throw new OstrelError('forbidden', noWay);
  const params = asObject(request.params);
  // There the call comes from the company's PC, which may do more.
  checkGiven(method, params, caller);
  const limit = asNumber(request.timeoutMs) ?? 0;
  const timeoutMs = limit > 0 ? Math.min(limit, 5 * minuteMs) : undefined;
  return devices.call(to.id, method, { ...params, for: person }, { signal, timeoutMs });
}
