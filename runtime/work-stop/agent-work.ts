import type { Services } from '../services.ts';
import type { Stop } from '../turns/journal/why-ended.ts';
import { endCommands } from './end-commands.ts';
import { endBegunWork } from './end-stopped-work.ts';

type Needs = Pick<
  Services,
  | 'clock'
  | 'log'
  | 'paths'
  | 'db'
  | 'kv'
  | 'pcs'
  | 'security'
  | 'supervisor'
  | 'agents'
  | 'wakes'
  | 'runs'
  | 'chats'
  | 'tasks'
  | 'ownership'
  | 'scheduler'
  | 'engines'
  | 'turns'
  | 'workStop'
  | 'computer'
  | 'calls'
>;

type Ending = (services: Needs, stop: Stop) => unknown;

/** It hears of the Stop by `work.state` or by the signal of `untilStop`, or only ever begins. */
const endsItself: Ending = () => {};

/**
 * All that agents do by themselves, in the order in which the person's Stop ends it. Whatever begins, goes on or speaks for
 * an agent asks the switch by its name here, and `agent-work.test.ts` has each of them meet a Stop.
 */
export const agentWork = {
  turns(services, stop) {
    const { turns, workStop } = services;
    const endings = turns.activity().map(({ runId }) => turns.cancelRun(runId, stop));
    // Of a PC that was removed, others take it up.
    if (!workStop.isRemoved) endBegunWork(services);
    return Promise.all(endings);
  },
  /** Split work. */
  parts: endsItself,
  /** Calls of tools, those at the screen, in browsers and on phones among them. */
  steps: ({ computer }) => computer.activity.cut(),
  /** Calls of tools here for agents of other PCs and companies. */
  guests: endsItself,
  rings: ({ calls }) => calls.rings.endOwn(),
  /** Voices, and who is given the word in a call. */
  calls({ calls: { live } }) {
    for (const call of live.hub.all()) live.hub.silence(call);
  },
  companion: endsItself,
  /** Lines that an agent has planned. */
  schedules: endsItself,
  /** An agent goes on on another PC. */
  moves: endsItself,
  /** Programs that agents left running, and what these do here by `ot`. */
  commands: endCommands,
} satisfies Record<string, Ending>;

export type AgentWork = keyof typeof agentWork;
