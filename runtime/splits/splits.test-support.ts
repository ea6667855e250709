import { throwNotFound } from '../../common/errors.ts';
import type { SplitGroupView } from '../../common/records/split.ts';
import { testTurns } from '../../tests/support/test-turns.ts';
import type { SplitCall } from './split-call.ts';

type Part = Record<string, unknown>;

export function aPart(title: string, more: Part = {}): Part {
  return { title, brief: `Do ${title}`, needs: 'check', ...more };
}

/** Ben in a turn of his own, from which he can split. The test plays all his turns. */
export async function benSplits(options: Parameters<typeof testTurns>[0] = {}) {
  const company = await testTurns(options);
  const { services, chat, say, next, ben } = company;
  const room = chat([ben]);
  say(room, 'Plan the trip');
  const origin = await next();
  const caller = { agentId: ben, runId: origin.runId, thread: 'main', conversationId: room };
  const split = (titles: (string | Part)[], call: SplitCall = {}) =>
    services.splits.create(caller, {
      goal: 'The trip',
      parts: titles.map((part) => (typeof part === 'string' ? aPart(part) : part)),
      ...call,
    });
  const stored = ({ id }: SplitGroupView) => services.splits.list({ groupId: id })[0] ?? throwNotFound('Group');
  return {
    ...company,
    room,
    origin,
    caller,
    split,
    stored,
    /** The group's status and those of its parts: "running: done queued". */
    states: (group: SplitGroupView) =>
      `${stored(group).status}: ${stored(group)
        .splits.map(({ status }) => status)
        .join(' ')}`,
    /** Starts a call that waits for the group's parts, as the origin's tool does. */
    waitFor: (group: SplitGroupView) =>
      services.splits.waitFor({
        agentId: ben,
        runId: origin.runId,
        splitIds: group.splits.map(({ id }) => id),
        signal: origin.signal,
      }),
  };
}
