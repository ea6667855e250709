import { signal } from '@preact/signals';
import type { FunctionComponent, VNode } from 'preact';
import { holderOf, isOpenTask } from '../../../../common/tasks/task-state.ts';
import { Button, IconButton } from '../../controls/button.tsx';
import { RemovableChip } from '../../controls/chip.tsx';
import { lazyView } from '../../controls/lazy.tsx';
import { threadNews } from '../../conversation/chat-list/thread-news.ts';
import { unreadChats } from '../../conversation/chat-list/unread-chats.ts';
import { joinRequests } from '../../data/devices.ts';
import { storeLoaded } from '../../data/load/store-state.ts';
import { notesToShare } from '../../data/notes-to-share.ts';
import { authorName, liveRuns } from '../../data/organisation.ts';
import { piles } from '../../data/piles.ts';
import { taskRecords } from '../../data/tasks/task-store.ts';
import { askingChats } from '../../foundation/page-signals.ts';
import { goTo } from '../../foundation/routes/router.ts';
import { type Need, neededCount } from '../board/needs-you.ts';
import type { Section } from '../board/place-task.ts';
import { idsInSection, otherOnly } from '../board/task-board.ts';
import { partsOf, recordsOf } from '../board/task-parts.ts';
import { SomeRows } from '../some-rows.tsx';
import { isPersonTask } from '../task-rules.ts';
import { taskWho } from '../task-texts.ts';
import { WaitingCards } from './cards/waiting-cards.tsx';
import { ChatAskRow, ChatNewsRow } from './rows/chat-rows.tsx';
import { isSelected } from './rows/row-marks.tsx';
import { TaskRow } from './rows/task-row.tsx';
import { AskedRow, WorkRow } from './rows/work-row.tsx';
import { TaskSection } from './task-section.tsx';

/** Of the work that the person gave, so much shows at once: the newest results, and what is open. */
const askedFolded = { finished: 3, open: 5 };
const askedByYouOpen = signal(false);
const doneTodayOpen = signal(false);
const LazyJoinRequests = lazyView(async () => (await import('./cards/join-requests.tsx')).JoinRequests);
const LazyPileCards = lazyView(async () => (await import('./cards/pile-cards.tsx')).PileCards);
const LazyShareNotes = lazyView(async () => (await import('./cards/share-notes.tsx')).ShareNotes);

interface Shown {
  owner?: string;
  /** Why what was done lately is not there. */
  doneUnread?: string;
}

export function TaskSections({ owner, doneUnread }: Shown) {
  return (
    <>
      {owner && (
        <p class="line filter">
          <RemovableChip tone="info" removeLabel="Show everyone's work" onRemove={() => goTo.tasks()}>
            Only {taskWho(owner)}'s work
          </RemovableChip>
        </p>
      )}
      {views.map((View, index) => (
        <View key={index} owner={owner} doneUnread={doneUnread} />
      ))}
    </>
  );
}

/** In which part of the page each section of the board stands: tasks in one that has none would be nowhere. */
const viewOf: Record<Section, (shown: Shown) => VNode> = {
  needs: NeedsYou,
  now: Yours,
  later: Yours,
  asked: AskedByYou,
  working: Working,
  waiting: Waiting,
  ended: Ended,
  done: DoneToday,
};

/** From top to bottom. */
const views = [...new Set([NeedsYou, NewInChats, ...Object.values(viewOf)])];

/** From top to bottom. */
const needed: Record<Need, FunctionComponent> = {
  devices: () => joinRequests.value.length > 0 && <LazyJoinRequests />,
  piles: () => piles.use().length > 0 && <LazyPileCards />,
  cards: WaitingCards,
  notes: () => notesToShare.use().length > 0 && <LazyShareNotes />,
  chats: () => <SomeRows ids={askingChats.value} Row={ChatAskRow} />,
  tasks: () => <SomeRows ids={idsInSection('needs')} Row={TaskRow} />,
};

function NeedsYou() {
  const filter = otherOnly.value && (
    <>
      · Other <IconButton icon="x" size="small" label="Show all" onClick={() => (otherOnly.value = false)} />
    </>
  );
  return (
    <TaskSection title="Needs you" count={neededCount.value} extra={filter} empty="Nothing needs you right now.">
      {Object.entries(needed).map(([need, Rows]) => (
        <Rows key={need} />
      ))}
    </TaskSection>
  );
}

/** What agents said while the person was away. */
function NewInChats() {
  const ids = unreadChats.value.map(({ id }) => id).filter((id) => !askingChats.value.includes(id));
  return (
    <TaskSection title="New in chats" count={ids.length}>
      <SomeRows ids={ids} Row={ChatNewsRow} atOnce={5} />
    </TaskSection>
  );
}

function Yours() {
  const [now, later] = [idsInSection('now'), idsInSection('later')];
  return (
    <TaskSection title="Yours" count={now.length + later.length}>
      <SomeRows ids={now} Row={TaskRow} />
      {later.length > 0 && <h3 class="list-heading">Later</h3>}
      <SomeRows ids={later} Row={TaskRow} />
    </TaskSection>
  );
}

function AskedByYou({ owner }: Shown) {
  const ids = workIn('asked', owner);
  const open = askedByYouOpen.value;
  const finished = recordsOf(ids).filter((task) => !isOpenTask(task)).length;
  const folded = [
    ...ids.slice(0, Math.min(finished, askedFolded.finished)),
    ...ids.slice(finished, finished + askedFolded.open),
  ];
  return (
    <TaskSection title="Asked by you" count={ids.length}>
      <SomeRows ids={open ? ids : folded} Row={AskedRow} />
      {ids.length > folded.length && (
        <Button variant="ghost" aria-expanded={open} onClick={() => (askedByYouOpen.value = !open)}>
          {open ? 'Fewer' : `All ${ids.length}`}
        </Button>
      )}
    </TaskSection>
  );
}

function Working({ owner }: Shown) {
  const ids = workIn('working', owner);
  return (
    <TaskSection title="Working" count={ids.length} empty={nobodyWorking(owner)}>
      <SomeRows ids={ids} Row={WorkRow} />
    </TaskSection>
  );
}

/** Nothing while somebody is on a task that stands in another section. */
function nobodyWorking(owner: string | undefined): string | undefined {
  const runs = liveRuns.value.filter(({ agentId }) => !owner || agentId === owner);
  if (runs.length === 0) return `Nobody is working on a task ${owner ? 'here ' : ''}right now.`;
  const inChats = [...new Set(runs.filter(({ taskId }) => !taskId).map(({ agentId }) => authorName(agentId)))];
  return inChats.length > 0 ? `In a chat: ${inChats.join(', ')}` : undefined;
}

function Waiting({ owner }: Shown) {
  const ids = workIn('waiting', owner);
  return (
    <TaskSection title="Waiting" count={ids.length}>
      <SomeRows ids={ids} Row={WorkRow} />
    </TaskSection>
  );
}

/** Of a company that goes on without this PC. */
function Ended({ owner }: Shown) {
  const ids = workIn('ended', owner);
  return (
    <TaskSection title="Only to read" count={ids.length}>
      <SomeRows ids={ids} Row={WorkRow} atOnce={5} />
    </TaskSection>
  );
}

/** Folded, it still shows what has news. */
function DoneToday({ owner, doneUnread }: Shown) {
  const ids = workIn('done', owner);
  const open = doneTodayOpen.value;
  return (
    <section class="done-today" aria-label="Done today">
      <Button
        variant="ghost"
        icon={open ? 'caret-down' : 'caret-right'}
        aria-expanded={open}
        onClick={() => (doneTodayOpen.value = !open)}
      >
        Done today{storeLoaded.value && !doneUnread && ` (${ids.length})`}
      </Button>
      {doneUnread && <p class="nothing">{doneUnread}</p>}
      <SomeRows ids={open ? ids : ids.filter((id) => threadNews(id) || isSelected(id))} Row={DoneRow} />
    </section>
  );
}

function DoneRow({ id }: { id: string }) {
  const task = taskRecords.get(id);
  return task && isPersonTask(task) && task.kind !== 'quest' ? <TaskRow id={id} /> : <WorkRow id={id} />;
}

function workIn(section: Section, owner: string | undefined): readonly string[] {
  const ids = idsInSection(section);
  if (!owner) return ids;
  return ids.filter((id) => [...recordsOf([id]), ...partsOf(id)].some((task) => holderOf(task) === owner));
}
