import { isPlainObject } from '../../../../common/json.ts';
import { keepNewest } from '../../../../common/keep-newest.ts';
import type { LiveActivity } from '../../../../common/records/activity.ts';
import {
  type CallerScope,
  type ColleagueScope,
  callingAgentId,
  isAgentOrScript,
  isWindow,
  type RpcEvent,
} from '../../../../common/rpc.ts';
import { guarded } from '../../../../machine/log/log.ts';
import { openWorkList } from '../../../rpc/agents/open-work-list.ts';
import {
  eventDataForColleague,
  eventVisibleToColleague,
  leftChatFrame,
  rightsFingerprint,
} from '../../../rpc/callers/colleague-events.ts';
import { mayHear } from '../../../security/others-chats.ts';
import type { Services } from '../../../services.ts';
import { activityWithChats, workEverywhere } from '../../../turns/agent-activity.ts';
import { partnersPage } from '../../../visibility/partners-page.ts';
import type { AttachedClient } from '../attached-client.ts';
import { eventDataFor, eventVisibleTo } from './event-filter.ts';
import { textIn, topicOf } from './topics.ts';

const openWorkEvents = new Set(['agent.activity', 'agent.upserted', 'task.upserted']);
const forwardingFailed = 'rpc event forwarding failed';
const maxRuns = 512;
const refreshMs = 300;
/** Turns that start or end together are told of together. */
const gapMs = 100;
const refreshFailed = 'rpc open-work refresh failed';

/** Carries the bus's events to the clients that hold their topic and may see them. */
export class EventForwarder {
  readonly clients = new Set<AttachedClient>();
  readonly #activity: ActivityFeed;
  readonly #runAgents: RunAgents;
  readonly #stopKeeping: () => void;
  #stopForwarding?: () => void;
  /** The desktop updater's last word, which a phone that connects later has missed. */
  #updateState?: RpcEvent;

  constructor(private readonly services: Services) {
    this.#runAgents = new RunAgents(services);
    this.#activity = new ActivityFeed(services, (data, onlyOpen) => {
      const audience = this.#holding('org').filter(({ scope }) => !onlyOpen || scope.kind !== 'person');
      this.#deliver(audience, 'org', { event: 'agent.activity', data });
    });
    services.bus.isFollowed = (topic) => this.#holding(topic).length > 0;
    this.#stopKeeping = services.bus.on('update.state', (data) => {
      this.#updateState = { event: 'update.state', data };
    });
  }

  add(client: AttachedClient): void {
    const { scope } = client;
    if (scope.kind === 'person') client.rights = rightsFingerprint(this.services.people.get(scope.personId));
    this.clients.add(client);
    this.#stopForwarding ??= this.services.bus.onAny((event, data) => {
      guarded(this.services.log, forwardingFailed, () => this.#forward(event, data), { event });
    });
  }

  remove(client: AttachedClient): void {
    this.clients.delete(client);
    if (this.clients.size > 0) return;
    this.#stopForwarding?.();
    this.#stopForwarding = undefined;
    this.#activity.stop();
  }

  stop(): void {
    this.#stopKeeping();
  }

  /** Tells a client what it needs to know about topics it has just subscribed. */
  catchUp(client: AttachedClient, isNew: (topic: string) => boolean): void {
    const { kind } = client.scope;
    if (this.#updateState && isNew('system') && (kind === 'device' || kind === 'person')) {
      this.#deliver([client], 'system', this.#updateState);
    }
    const data = isNew('org') && kind !== 'person' ? this.#activity.whenWorkIsOpen() : undefined;
    if (data) this.#deliver([client], 'org', { event: 'agent.activity', data });
  }

  #forward(event: string, data: unknown): void {
    if (event === 'run.upserted') this.#runAgents.remember(data);
    dropLapsedClients(this.services, this.clients, event, data);
    if (this.clients.size === 0) return;
    const topic = event === 'run.item' ? this.#runItemTopic(data) : topicOf(event, data);
    if (!topic) return;
    if (event === 'agent.activity' && isPlainObject(data) && Array.isArray(data.active))
      this.#activity.show(data.active);
    else this.#deliver(this.#holding(topic), topic, { event, data });
    if (openWorkEvents.has(event)) this.#activity.refreshSoon();
  }

  /** Items come often, so their run is not looked up unless somebody follows runs. */
  #runItemTopic(item: unknown): string | undefined {
    const followed = [...this.clients].some(({ topics }) => [...topics].some((topic) => topic.startsWith('runs:')));
    const agentId = followed && this.#runAgents.agentOfItem(item);
    return agentId ? `runs:${agentId}` : undefined;
  }

  #holding(topic: string): AttachedClient[] {
    return [...this.clients].filter(({ topics }) => topics.has(topic));
  }

  /** All who see the data unchanged get the very same frame, so that it is encoded once. */
  #deliver(audience: AttachedClient[], topic: string, frame: RpcEvent): void {
    const { event, data } = frame;
    for (const client of audience) {
      const { scope } = client;
      if (scope.kind === 'person') {
        const own = guarded(this.services.log, forwardingFailed, () => this.#forColleague(scope, topic, frame), {
          event,
        });
        if (own) client.send(own);
      } else if (eventVisibleTo(scope, topic, event, data) && this.#mayHear(scope, event, data)) {
        const own = eventDataFor(scope, event, data);
        const page = isWindow(scope) ? partnersPage(this.services) : undefined;
        client.send(withData(frame, page ? page.shown(event, own) : own));
      }
    }
  }

  #mayHear(scope: CallerScope, event: string, data: unknown): boolean {
    return !isAgentOrScript(scope) || mayHear(this.services, callingAgentId(scope), event, data);
  }

  #forColleague(scope: ColleagueScope, topic: string, frame: RpcEvent): RpcEvent | undefined {
    const { event, data } = frame;
    return eventVisibleToColleague(this.services, scope, topic, event, data)
      ? withData(frame, eventDataForColleague(this.services, scope, event, data))
      : leftChatFrame(this.services, scope, event, data);
  }
}

/** Ends the connections whose access this event takes away or changes, before they hear of it. */
function dropLapsedClients({ people }: Services, clients: Set<AttachedClient>, event: string, data: unknown): void {
  // Every client holds chats, topics and perhaps its own scope by id.
  if (event === 'ids.moved') for (const client of clients) client.drop();
  const id = textIn(data, 'id');
  if (event === 'device.upserted' && isPlainObject(data) && (data.status === 'revoked' || data.revokedAt)) {
    for (const client of clients) if ('deviceId' in client.scope && client.scope.deviceId === id) client.drop();
  }
  if (event !== 'person.upserted' && event !== 'person.removed' && event !== 'settings.updated') return;
  for (const client of clients) {
    const { scope, rights } = client;
    if (scope.kind !== 'person') continue;
    if (!people.isLive(scope) || (scope.personId === id && rights !== rightsFingerprint(people.get(id)))) client.drop();
  }
}

/** The agents of the latest runs: an item names only its run, and goes out on its agent's topic. */
class RunAgents {
  readonly #agentIds = new Map<string, string>();

  constructor(private readonly services: Services) {}

  remember(run: unknown): void {
    this.#agentIds.set(textIn(run, 'id'), textIn(run, 'agentId'));
    keepNewest(this.#agentIds, maxRuns);
  }

  agentOfItem(item: unknown): string | undefined {
    const runId = textIn(item, 'runId');
    return this.#agentIds.get(runId) ?? this.services.runs.get(runId)?.agentId;
  }
}

function withData(frame: RpcEvent, data: unknown): RpcEvent {
  return data === frame.data ? frame : { event: frame.event, data };
}

interface Activity {
  active: unknown[];
  open: unknown[];
}

/** The data of `agent.activity` as clients get it: who works now, and who still has work open. */
class ActivityFeed {
  #lastOpen = '[]';
  #timer?: NodeJS.Timeout;
  #gap?: NodeJS.Timeout;
  /** The turns that run now, to be told of when the gap is over. */
  #waiting?: LiveActivity[];

  /** `onlyOpen`: the same turns run as before. */
  constructor(
    private readonly services: Services,
    private readonly onChange: (activity: Activity, onlyOpen: boolean) => void,
  ) {}

  show(active: LiveActivity[]): void {
    if (this.#gap) {
      this.#waiting = active;
      return;
    }
    this.#gap = setTimeout(() => this.#endGap(), gapMs).unref();
    const open = openWorkList(this.services);
    this.#lastOpen = JSON.stringify(open);
    this.onChange({ active: activityWithChats(this.services.bus, active), open }, false);
  }

  whenWorkIsOpen(): Activity | undefined {
    return guarded(this.services.log, refreshFailed, () => {
      const open = openWorkList(this.services);
      if (open.length === 0) return undefined;
      // This client now holds a list that the others may not; whatever the next refresh finds goes out.
      if (JSON.stringify(open) !== this.#lastOpen) this.#lastOpen = '';
      return this.#withLiveTurns(open);
    });
  }

  refreshSoon(): void {
    this.#timer ??= setTimeout(() => {
      this.#timer = undefined;
      guarded(this.services.log, refreshFailed, () => this.#refresh());
    }, refreshMs).unref();
  }

  /** Nobody listens any more; the next client starts from an empty list. */
  stop(): void {
    this.#lastOpen = '[]';
    clearTimeout(this.#timer);
    clearTimeout(this.#gap);
    this.#timer = this.#gap = this.#waiting = undefined;
  }

  #endGap(): void {
    const waiting = this.#waiting;
    this.#gap = this.#waiting = undefined;
    if (waiting) guarded(this.services.log, refreshFailed, () => this.show(waiting));
  }

  #refresh(): void {
    const open = openWorkList(this.services);
    const text = JSON.stringify(open);
    if (text === this.#lastOpen) return;
    this.#lastOpen = text;
    this.onChange(this.#withLiveTurns(open), true);
  }

  #withLiveTurns(open: unknown[]): Activity {
    return { active: workEverywhere(this.services), open };
  }
}
