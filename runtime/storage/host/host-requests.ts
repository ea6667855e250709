import type { HostOperation, HostRequest, HostResult } from '../../../common/desktop/port-messages.ts';
import { OstrelError } from '../../../common/errors.ts';
import type { JsonObject } from '../../../common/json.ts';
import { PendingCalls } from '../../../common/pending-calls.ts';
import { unrefTimers } from '../../../common/time/timers.ts';

/** What this runtime has asked of its desktop process. Some answers wait for the person, so there is no usual limit. */
export class HostRequests {
  readonly #calls = new PendingCalls<string>({
    timers: unrefTimers,
    timeout: () => new OstrelError('timeout', 'The desktop app did not answer in time.'),
  });

  constructor(private readonly send: (request: HostRequest) => void) {}

  async ask<Result>(op: HostOperation, args: object = {}, deadline?: number): Promise<Result> {
    const send = (id: number | string) => this.send({ type: 'host', id: Number(id), op, args: args as JsonObject });
    return (await this.#calls.call(send, { meta: op, deadline })) as Result;
  }

  settle(answer: HostResult): void {
    if (answer.ok) this.#calls.answer(answer.id, answer.result);
    else {
      const { code, message, ...options } = answer.error;
      this.#calls.refuse(answer.id, new OstrelError(code, message, options));
    }
  }
}
