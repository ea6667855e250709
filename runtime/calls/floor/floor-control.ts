import type { CallFloor, FloorWish } from '../../../common/records/call.ts';
import { brief } from '../../../common/text/cut-text.ts';
import type { Clock } from '../../../common/time/clock.ts';
import { type Timers, timerDelay } from '../../../common/time/timers.ts';
import type { LiveCall } from '../hub/live-call.ts';

interface FloorNeeds {
  clock: Clock;
  timers: Timers;
  /** The setting `calls.floor.mode`. */
  isOn(): boolean;
  /** All agent work is stopped. */
  isHeld(): boolean;
  /** It is this agent's turn. */
  grant(call: LiveCall, wish: FloorWish): void;
}

/** Who may speak next in a call with several agents, for all to see. */
export class FloorControl {
  readonly #timers = new WeakMap<LiveCall, unknown>();

  constructor(private readonly needs: FloorNeeds) {}

  /** Begins or ends with the call's second agent. */
  sync(call: LiveCall): void {
    const { agents, lead, floor } = call.state;
    const isOn = this.needs.isOn() && agents.some(({ agentId, role }) => agentId !== lead && role !== 'out');
    if (isOn === Boolean(floor)) return;
    if (!isOn) this.end(call);
    call.change({ floor: isOn ? emptyFloor : undefined });
  }

  /** While the work is stopped, there or everywhere, nobody gets in line: who is next goes to work. */
  step(call: LiveCall, happened: FloorEvent): void {
    const before = call.state.floor;
    if (!before) return;
    const event: FloorEvent = call.state.stop || this.needs.isHeld() ? { type: 'stopped' } : happened;
    const { speaking } = call.speakingOrder;
    const taken = call.person.hasWord || speaking !== undefined;
    const floor = floorStep(before, event, { now: this.needs.clock.now(), taken, speaking });
    if (JSON.stringify(floor) !== JSON.stringify(before)) call.change({ floor });
    this.#lookAgain(call);
    if (floor.next && floor.next !== before.next) this.needs.grant(call, floor.next);
  }

  end(call: LiveCall): void {
    this.needs.timers.clear(this.#timers.get(call));
  }

  #lookAgain(call: LiveCall): void {
    this.end(call);
    const at = call.state.floor && floorDeadline(call.state.floor);
    if (at === undefined) return;
    const waitMs = Math.max(1, timerDelay(at, this.needs.clock.now()));
    this.#timers.set(
      call,
      this.needs.timers.set(() => this.step(call, { type: 'look' }), waitMs),
    );
  }
}

const wishMs = 20_000;
/** An agent that begins later works first. Its answer is said when it comes. */
const nextMs = 4000;
const longestChain = 3;
const aboutChars = 80;

const emptyFloor: CallFloor = { queue: [], aiChain: 0 };

interface FloorView {
  now: number;
  /** The person has the word, or an agent speaks. */
  taken: boolean;
  speaking?: string;
}

type FloorEvent =
  | { type: 'personBegan' | 'personSpoke' | 'look' | 'stopped' }
  | { type: 'named'; agentIds: string[] }
  | { type: 'bids'; bids: { agentId: string; about: string }[] }
  | { type: 'tap' | 'dismiss' | 'agentBegan'; agentId: string };

/** After every event the first in line is next, when nobody speaks. */
function floorStep(floor: CallFloor, event: FloorEvent, view: FloorView): CallFloor {
  return callNext(applyEvent(dropLapsed(floor, view), event, view), view);
}

/** When the floor is to be looked at again without an event. */
function floorDeadline({ next, queue }: CallFloor): number | undefined {
  const ends = [...queue.map(({ expiresAt }) => expiresAt), ...(next ? [next.at + nextMs] : [])];
  return ends.length > 0 ? Math.min(...ends) : undefined;
}

/** Nobody's wish lapses because others spoke. */
function dropLapsed(floor: CallFloor, { now, taken }: FloorView): CallFloor {
  const queue =
    taken || floor.next
      ? floor.queue.map((wish) => ({ ...wish, expiresAt: now + wishMs }))
      : floor.queue.filter(({ expiresAt }) => expiresAt > now);
  return { ...floor, queue, next: floor.next && floor.next.at + nextMs > now ? floor.next : undefined };
}

function applyEvent(floor: CallFloor, event: FloorEvent, { now, speaking }: FloorView): CallFloor {
  const wish = (agentId: string, why: FloorWish['why'], about = ''): FloorWish => ({
    agentId,
    why,
    about: brief(about, aboutChars),
    at: now,
    expiresAt: now + wishMs,
  });
  switch (event.type) {
    case 'personBegan':
      return floor.next ? inFront(floor, [{ ...floor.next, expiresAt: now + wishMs }]) : floor;
    case 'personSpoke':
      return { ...floor, aiChain: 0 };
    case 'stopped':
      return emptyFloor;
    case 'look':
      return floor;
    case 'named': {
      const named = event.agentIds.filter((id) => id !== speaking && id !== floor.next?.agentId);
      if (named.length === 0) return floor;
      const wishes = named.map((id) => wish(id, 'named'));
      return inFront(floor, floor.next && floor.next.why !== 'named' ? [...wishes, floor.next] : wishes);
    }
    case 'bids': {
      const bids = event.bids.filter(({ agentId }) => agentId !== speaking && agentId !== floor.next?.agentId);
      const known = floor.queue.map((old) => {
        const bid = bids.find(({ agentId }) => agentId === old.agentId);
        return bid ? { ...wish(old.agentId, old.why, bid.about), at: old.at } : old;
      });
      const isNew = ({ agentId }: { agentId: string }) => floor.queue.every((old) => old.agentId !== agentId);
      const added = bids.filter(isNew).map(({ agentId, about }) => wish(agentId, 'bid', about));
      return { ...floor, queue: [...known, ...added] };
    }
    case 'tap': {
      if (event.agentId === speaking || event.agentId === floor.next?.agentId) return floor;
      const about = floor.queue.find(({ agentId }) => agentId === event.agentId)?.about;
      return inFront({ ...floor, aiChain: 0 }, [wish(event.agentId, 'tap', about)]);
    }
    case 'dismiss':
      return without(floor, event.agentId);
    case 'agentBegan': {
      const wasNext = floor.next?.agentId === event.agentId;
      return { ...without(floor, event.agentId), aiChain: floor.aiChain + (wasNext ? 0 : 1) };
    }
  }
}

function callNext(floor: CallFloor, { now, taken }: FloorView): CallFloor {
  const [first, ...queue] = floor.queue;
  // Whom the person asked for does not chatter among agents.
  if (!first || taken || floor.next || (floor.aiChain >= longestChain && first.why === 'bid')) return floor;
  return { next: { ...first, at: now }, queue, aiChain: floor.aiChain + 1 };
}

/** Whoever was next and stands among the wishes waits again. */
function inFront(floor: CallFloor, wishes: FloorWish[]): CallFloor {
  const others = wishes.reduce((rest, { agentId }) => without(rest, agentId), floor);
  return { ...others, queue: [...wishes, ...others.queue] };
}

function without({ next, queue, aiChain }: CallFloor, agentId: string): CallFloor {
  return {
    next: next?.agentId === agentId ? undefined : next,
    queue: queue.filter((wish) => wish.agentId !== agentId),
    aiChain,
  };
}
