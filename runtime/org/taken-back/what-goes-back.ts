import type { Task } from '../../../common/records/task.ts';
import { guarded } from '../../../machine/log/log.ts';
import type { Services } from '../../services.ts';
import { leaveTaskRoom } from '../task-rooms/room-members.ts';
import { waitAgain } from '../../tasks/work/structure/release-dependents.ts';

/** What somebody can take back after others have acted on it. `by`: who takes it back. */
export interface TakenBack {
  /** A task's end: it is open again. */
  finish: { task: Task; by: string };
  /** A task, from whoever had it. */
  work: { task: Task; holder: string };
}

/** Who or what may have had it by then. */
const reached = [
  /** Agents that it woke, and turns that go on in reliance on it. */
  'woken',
  /** Work that it let begin. */
  'released',
  /** Whoever has heard or read of it. */
  'told',
  /** Whoever sees other records because of it. */
  'shown',
  /** Steps, sign-ins and programs that go on by its leave. */
  'letIn',
] as const;

type Reached = (typeof reached)[number];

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
    woken: 'goes on',
    released: (services, { task }) => waitAgain(services, task),
    told: 'goes on',
    shown: 'never',
    letIn: 'never',
  },
  work: {
    woken: 'looks again',
    released: 'never',
    told: 'goes on',
    shown: leaveTaskRoom,
    letIn: 'never',
  },
};

/** After the record was set back. One that fails undoes neither the others nor that. */
export function seeToReached<Kind extends keyof TakenBack>(
  services: Services,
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
