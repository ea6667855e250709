import type { Person } from '../../../common/records/person.ts';
import type { Task } from '../../../common/records/task.ts';
import { guarded } from '../../../machine/log/log.ts';
import type { Services } from '../../services.ts';
import {
  type AnswerBack,
  type Reworded,
  removeAnswerLine,
  tellAnswerBack,
  tellReleased,
} from '../../tasks/asks/take-answer-back.ts';
import { type Reopened, tellAgentsReopened, tellPeopleReopened } from '../../tasks/work/announcements/tell-reopened.ts';
import { waitAgain } from '../../tasks/work/structure/release-dependents.ts';
import { bringAgentsHome, endWorkWith } from '../people/end-work-with.ts';
import { leaveTaskRoom } from '../task-rooms/room-members.ts';

/** What somebody can take back after others have acted on it. `by`: who takes it back. */
export interface TakenBack {
  /** A task's end: it is open again. */
  finish: Reopened;
  /** An answer to a question of an agent, which is open again. */
  answer: AnswerBack;
  /** What an answer said, which says something else now. */
  words: Reworded;
  /** What an answer under "Needs you" has opened to agents for good. */
  permission: { todoId: string };
  /** A task, from whoever had it. */
  work: { before: Task };
  /** To work with agents, from a colleague. */
  right: { personId: string; before?: Person };
}

/** Who or what may have had it by then. Each PC has these for itself. */
const own = [
  /** Agents that work here, in reliance on it. */
  'woken',
  /** Steps, sign-ins and programs that go on here by its leave. */
  'letIn',
  /** Whoever sees other records because of it. Two PCs may each have taken back a part of that. */
  'shown',
] as const;

/** The PCs have these in common: the one where it was taken back sees to them, and no other. */
const shared = [
  /** Work that it let begin. */
  'released',
  /** People who have heard or read of it. */
  'told',
] as const;

type Reached = (typeof own)[number] | (typeof shared)[number];

/** What becomes of them where nothing has to be done. */
type Fate =
  | 'never'
  /** They may go on with what they have. */
  | 'goes on'
  /** They look at the record itself before their next step. */
  | 'looks again';

type Return<What> = Fate | ((services: Services, what: What) => void);

const whatGoesBack: { readonly [Kind in keyof TakenBack]: Readonly<Record<Reached, Return<TakenBack[Kind]>>> } = {
  finish: {
    woken: tellAgentsReopened,
    letIn: 'never',
    released: (services, { task, before, by }) => waitAgain(services, task, before.completedAt, by),
    told: tellPeopleReopened,
    shown: 'never',
  },
  answer: {
    woken: tellAnswerBack,
    letIn: 'never',
    released: 'never',
    told: removeAnswerLine,
    shown: 'never',
  },
  words: {
    woken: tellAnswerBack,
    letIn: 'never',
    released: tellReleased,
    told: 'goes on',
    shown: 'never',
  },
  permission: {
    woken: 'looks again',
    letIn: ({ security }, { todoId }) => security.takeBackAnswer(todoId),
    released: 'never',
    told: 'never',
    shown: 'never',
  },
  work: {
    woken: 'looks again',
    letIn: 'never',
    released: 'never',
    told: 'goes on',
    shown: leaveTaskRoom,
  },
  right: {
    woken: endWorkWith,
    letIn: 'looks again',
    released: bringAgentsHome,
    told: 'goes on',
    shown: 'looks again',
  },
};

/** After the record was set back. */
export function seeToReached<Kind extends keyof TakenBack>(
  services: Services,
  kind: Kind,
  what: TakenBack[Kind],
): void {
  seeTo(services, [...own, ...shared], kind, what);
}

/** On a PC that hears from another one that the record was set back. */
export function seeToReachedHere<Kind extends keyof TakenBack>(
  services: Services,
  kind: Kind,
  what: TakenBack[Kind],
): void {
  seeTo(services, own, kind, what);
}

/** One that fails undoes neither the others nor what was set back. */
function seeTo<Kind extends keyof TakenBack>(
  services: Services,
  reached: readonly Reached[],
  kind: Kind,
  what: TakenBack[Kind],
): void {
  for (const who of reached) {
    const back: Return<TakenBack[Kind]> = whatGoesBack[kind][who];
    if (typeof back === 'string') continue;
    const message = 'who had acted on something was not told that it was taken back';
    guarded(services.log, message, () => services.db.tx(() => back(services, what)), { kind, who });
  }
}
