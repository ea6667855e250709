import { dropUndefined } from '../../../common/columns.ts';
import type { CallSummary } from '../../../common/records/call.ts';
import { firstChars } from '../../../common/text/cut-text.ts';
import { withoutEnd } from '../../../common/text/without-end.ts';
import { asLines, joined } from '../../../common/text/wording.ts';
import { secondMs } from '../../../common/time/durations.ts';
import { guarded, guardedAsync } from '../../../machine/log/log.ts';
import type { WordsBound } from '../../models/helper-calls/bound-words.ts';
import type { ConversationOpener } from '../../models/helper-calls/text-conversation.ts';
import { callWakeKey } from '../../org/delivery/wake-keys.ts';
import type { Services } from '../../services.ts';
import type { WhoseWords } from '../../visibility/whose-words.ts';
import { readVerdict } from '../words/verdict/read-verdict.ts';
import { alreadyToldLine, endVerdictAsk, type NamedAgent, verdictSystem } from '../words/verdict/verdict-texts.ts';

const deadlineMs = 30 * secondMs;
const actChars = 300;
const shownActChars = 120;

export interface EndedCall {
  chatId: string;
  callId: string;
  agents: readonly NamedAgent[];
  /** Those that act when no model can say who does. */
  fallback: readonly string[];
  /** Whose word the agents' work would follow. */
  wokenBy: WhoseWords;
  /** Where what was said may go. */
  bound: WordsBound;
  /** What the agent has not seen of the call. */
  unread(agentId: string): string | undefined;
  /** The ids of the lines among it in which somebody may have asked for something. */
  asked(agentId: string): readonly string[];
  /** What the call gave this agent to do is taken care of. */
  skip?(agentId: string): boolean;
}

interface VerdictNeeds {
  open: ConversationOpener;
  addToSummary(callId: string, summary: Partial<CallSummary>): void;
}

/** After a call, a model says once which agents it gave something to do. These are woken. */
export class EndVerdicts {
  constructor(
    private readonly services: Services,
    private readonly needs: VerdictNeeds,
  ) {}

  /** Asks a model of its own. `have`: the agents that were told every line while the call ran. */
  ask(call: EndedCall, lines: string, have: readonly NamedAgent[]): Promise<void> {
    return this.apply(call, async (question) => {
      const conversation = this.needs.open({
        purpose: 'call end',
        system: verdictSystem,
        effort: 'low',
        label: 'call end',
        bound: call.bound,
      });
      try {
        const input = joined('\n\n', [lines, alreadyToldLine(have), question]);
        return (await conversation.say({ input, deadlineMs })).text;
      } finally {
        conversation.close();
      }
    });
  }

  /** `ask` puts the question to whoever knows the call's lines. */
  async apply(call: EndedCall, ask: (question: string) => Promise<string>): Promise<void> {
    const { chatId, callId, agents, fallback } = call;
    const { log } = this.services;
    const answer = await guardedAsync(log, 'call voice gave no end verdict', () => ask(endVerdictAsk(agents)), {
      callId,
    });
    const { acts, summary, wasRead, silent } = readVerdict(answer, agents, fallback);
    log.info('call end verdict', { chatId, callId, agents: agents.length, act: acts.size, wasRead, silent });
    for (const { id } of agents) {
      if (acts.has(id) && !call.skip?.(id)) this.#wake(call, id, wasRead ? acts.get(id) : undefined);
    }
    if (wasRead || summary)
      guarded(log, 'call summary not written', () => this.#write(call, acts, summary), { callId });
  }

  /** Without `act`, no model has said whether there is anything to do. */
  #wake({ chatId, callId, wokenBy, unread, asked }: EndedCall, agentId: string, act?: string): void {
    const what = withoutEnd(firstChars(act ?? '', actChars), /[. ]/);
    // What is kept for its next turn stays on this PC.
    const isElsewhere = this.services.pcs.agentElsewhere(agentId) !== undefined;
    const note = asLines([
      act === undefined
        ? 'The call in this chat has ended, and no model could say whether it holds something I act on: I see for myself.'
        : `The call in this chat has ended, and it holds something I act on${what && `: ${what}`}.`,
      isElsewhere && unread(agentId),
    ]);
    const wake = { agentId, reason: 'message', conversationId: chatId, note, wokenBy } as const;
    const { log, wakes } = this.services;
    guarded(log, 'call wake failed', () => wakes.wake({ ...wake, coalesceKey: callWakeKey(callId, asked(agentId)) }), {
      agentId,
    });
  }

  #write({ callId, agents }: EndedCall, acts: ReadonlyMap<string, string>, text: string | undefined): void {
    const said = agents.flatMap(({ id, name }) => {
      const act = acts.get(id);
      return act === undefined ? [] : [[name, firstChars(act, shownActChars) || 'follows up']];
    });
    const verdicts = said.length > 0 ? Object.fromEntries(said) : undefined;
    if (verdicts || text) this.needs.addToSummary(callId, dropUndefined({ verdicts, text }));
  }
}
