import type { AppFacts } from '../../common/desktop/host-adapter.ts';
import { listText } from '../../common/text/present-texts.ts';
import { markCall, othersInCall } from '../../machine/companies/call-mark.ts';

/** Tells the person who begins a call while they talk in another company. */
export class CallNotice {
  #isInCall = false;

  constructor(
    private readonly app: Pick<AppFacts, 'companies' | 'dataDir'>,
    private readonly notify: (title: string, body: string) => void,
  ) {
    // A crash leaves it.
    markCall(app.dataDir, false);
  }

  set(isInCall: boolean): void {
    if (isInCall === this.#isInCall) return;
    this.#isInCall = isInCall;
    markCall(this.app.dataDir, isInCall);
    const others = isInCall ? othersInCall(this.app) : [];
    if (others.length === 0) return;
    const where = listText(others);
    this.notify(
      'Two calls hear you',
      `You are in a call in ${where}, too. Hang up there, or it hears all that you say.`,
    );
  }
}
