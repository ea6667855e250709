import { callKey, isCallParticipant } from '../../../common/calls/call-participants.ts';
import { type CallSignal, readCallSignal } from '../../../common/calls/call-signal.ts';
import { OstrelError, throwBadRequest } from '../../../common/errors.ts';
import { asText } from '../../../common/json.ts';
import type { CallRecord } from '../../../common/records/call.ts';
import { minuteMs, secondMs } from '../../../common/time/durations.ts';
import { mayLink } from '../../devices/mesh/may-link.ts';
import { RateLimiter } from '../../net/incoming/rate-limiter.ts';
import type { Services } from '../../services.ts';

const signalMs = 5 * secondMs;
/** From one person's PC to a window. Whoever speaks in short words tells of one each second. */
const mostAMinute = 300;

interface SentSignal {
  conversationId: string;
  callId: string;
  /** The keys of both windows. */
  from: string;
  to: string;
  data: CallSignal;
}

/**
 * How a signal gets from one person's window to another's. Members' PCs have no link with each other: the company's PC
 * holds their call, and passes on what they tell.
 */
export class SignalRoad {
  readonly #taken: RateLimiter;

  constructor(private readonly services: Pick<Services, 'pcs' | 'devices' | 'clock' | 'bus'>) {
    this.#taken = new RateLimiter(mostAMinute, minuteMs, services.clock);
  }

  /** Resolves once the other window's PC has it. */
  async send({ pc: holder }: CallRecord, signal: SentSignal): Promise<void> {
    const pc = pcOf(signal.to);
    await this.#give(mayLink(this.services.pcs.store.get(pc)) ? pc : (holder ?? pc), signal);
  }

  /** Another PC brings it, for this one's window or to be passed on. */
  take(
    record: CallRecord,
    { data: given, ...sent }: Record<keyof SentSignal, unknown>,
    caller: string,
  ): object | Promise<unknown> {
    const { pcs, bus } = this.services;
    const [from, to, data] = [asText(sent.from), asText(sent.to), readCallSignal(given)];
    const self = pcs.self()?.id;
    const isPassedOn = caller === record.pc && pcs.ofCompany().some(({ id }) => id === caller);
    if (!data || (pcOf(from) !== caller && !isPassedOn)) refuse();
    // Elsewhere the record may not have heard yet who has come.
    const holds = record.pc === self;
    if (holds && ![from, to].every((key) => isCallParticipant(record, key))) refuse();
    const heard = { conversationId: asText(sent.conversationId), callId: record.id, from, data };
    const isForHere = to === callKey({ pc: self, participant: 'device:pc' });
    if (!isForHere && (!holds || pcOf(to) === self)) refuse();
    // The one that passes them on calls for many: a flood must not keep the others' away.
    if (!this.#taken.take(`${pcOf(from)} ${to}`))
      throw new OstrelError('rate_limited', 'Too many call signals at once.');
    if (isForHere) {
      bus.emit('calls.signal', heard);
      return { ok: true };
    }
    return this.#give(pcOf(to), { ...heard, to });
  }

  #give(pc: string, signal: SentSignal): Promise<unknown> {
    return this.services.devices.call(pc, 'calls.peer', { op: 'signal', ...signal }, { timeoutMs: signalMs });
  }
}

function refuse(): never {
  throwBadRequest('Not a call signal for this PC.');
}

function pcOf(key: string): string {
  return key.slice(0, key.indexOf('/'));
}
