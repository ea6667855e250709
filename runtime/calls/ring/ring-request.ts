import { callStateAt } from '../../../common/calls/call-state.ts';
import { callRecordOf } from '../../../common/chats/call-lines.ts';
import { OstrelError } from '../../../common/errors.ts';
import { humanId } from '../../../common/ids.ts';
import type { RingAlert } from '../../../common/records/call.ts';
import type { Member } from '../../../common/records/conversation.ts';
import { isInOwnWords } from '../../../common/records/message.ts';
import { hourMs, minuteMs } from '../../../common/time/durations.ts';
import { guardedAsync } from '../../../machine/log/log.ts';
import { chatCoalesceKey } from '../../org/delivery/wake-keys.ts';
import type { Services } from '../../services.ts';
import { settingsOf } from '../../sync/kinds/settings/settings-kind.ts';
import { wordsOfChat } from '../../turns/input/words-of.ts';
import { colleaguesIn, lastingWords, storedWords, type WhoseWords } from '../../visibility/whose-words.ts';
import { workStopped } from '../../work-stop/work-stop-switch.ts';
import { hasOwner } from '../hub/call-people.ts';
import { whyNotInCall } from '../log/call-chat.ts';
import { hasLeftChat } from '../words/voice-agent.ts';
import { isNightNow } from './ring-alert.ts';
import { type RingPlan, ringPlan } from './ring-plan.ts';
import { ringTargets } from './ring-targets.ts';

/** So long after, such as when the app was closed meanwhile, the person would be rung about old news. */
const waitsMs = 5 * minuteMs;
const tooLate = { state: 'refused', note: 'Too much time has passed since. I write in the chat instead.' } as const;

export interface RingWanted {
  conversationId: string;
  /** Who is rung, of those who lead the company. Unless it says so, this PC's person. */
  person?: string;
  agentId: string;
  /** For whom it rings. */
  whose: WhoseWords;
  why: string;
  say?: string;
  /** Agents that come along. */
  agents?: readonly string[];
  devices: 'auto' | readonly string[];
  alert: RingAlert;
  urgent?: boolean;
}

export interface RingResult {
  /** Empty when it was refused. */
  callId: string;
  state: 'ringing' | 'knocked' | 'joined-ring' | 'queued' | 'refused';
  ringing: RingPlan['devices'];
  skipped: RingPlan['skipped'];
  until?: number;
  note: string;
}

/** An agent wants to ring the person. In a call it knocks; beside another ring it rings along or waits. */
export async function ringPerson(services: Services, wanted: RingWanted): Promise<RingResult> {
  if (services.workStop.holds('rings')) throw new OstrelError('cancelled', workStopped);
  const { calls, clock } = services;
  const { rings, live } = calls;
  const { agentId, person = services.pcs.person(), whose, why, devices, alert, urgent } = wanted;
  const settings = settingsOf(services, person);
  const targets = await ringTargets(services, person);
  const isHere = person === services.pcs.person();
  const busyIn = isHere ? live.hub.all().find((call) => hasOwner(call, person)) : undefined;
  const situation = {
    night: isNightNow(settings, clock.now()),
    settings,
    targets,
    busyIn: busyIn?.id,
    ringing: rings.ringing(person),
    inVain: rangInVain(services, agentId, person),
  };
  const plan = ringPlan({ agentId, devices, alert, urgent }, situation);
  const result = (state: RingResult['state'], note = plan.why ?? '', callId = plan.callId ?? ''): RingResult => ({
    callId,
    state,
    ringing: plan.devices,
    skipped: plan.skipped,
    note,
  });
  const by = `agent:${agentId}`;
  if (isHere && !busyIn && rings.isBusyElsewhere())
    return result('refused', 'They are in a call on another PC right now. I write in the chat instead.', '');
  if (plan.outcome === 'knock' && busyIn) {
    if (busyIn.agent(agentId)?.role === 'in')
      return result('refused', 'I am in their call already; I say it there.', '');
    const reason = whyNotInCall(services, busyIn.state.conversationId, agentId, { by, purpose: 'knocking' });
    if (reason) return result('refused', 'They are in a private call right now. I write in the chat instead.', '');
    for (const id of colleaguesIn(whose)) busyIn.toldFor.add(id);
    const isOverheard = hasOtherReaders(services, busyIn.state.conversationId, wanted);
    live.hub.knock(busyIn, agentId, { why, whose, isOverheard });
    return isOverheard
      ? result('knocked', `${plan.why} Others hear that call: they learn my name, not why.`)
      : result('knocked');
  }
  if (plan.outcome === 'join-ring' && situation.ringing) {
    const { callId, conversationId: chatId } = situation.ringing;
    const isOverheard = hasOtherReaders(services, chatId, wanted);
    if (isOverheard || whyNotInCall(services, chatId, agentId, { by })) {
      const where = isOverheard ? 'that others read, too' : 'I am not in';
      const note = `Another agent is ringing them for a chat ${where}; my own ring starts when that one ends.`;
      keepWaiting(services, wanted);
      return result('queued', note, callId);
    }
    return rings.joinRing(callId, wanted) ? result('joined-ring') : ringPerson(services, wanted);
  }
  if (plan.outcome === 'queued') {
    keepWaiting(services, wanted);
    return result('queued');
  }
  if (plan.outcome !== 'ring') return result('refused', plan.why, '');
  const ids = plan.devices.map(({ device }) => device);
  const { callId, until } = await rings.ring({ ...wanted, devices: ids, everyPhone: devices === 'auto' });
  return { ...result('ringing', '', callId), until };
}

/** What the agent rings for would be read there by people who do not read its own chat. */
function hasOtherReaders(
  { chats, pcs }: Pick<Services, 'chats' | 'pcs'>,
  chatId: string,
  { conversationId, person = pcs.person() }: RingWanted,
): boolean {
  const isOther = ({ kind, memberId }: Member) => kind !== 'agent' && memberId !== person;
  return chats.members(chatId).some((member) => isOther(member) && !chats.isMember(conversationId, member.memberId));
}

/** The ring of now is over: rings for those that waited, and tells an agent that may not ring after all. */
export function ringWaiting(services: Services): void {
  const { log, clock, workStop } = services;
  if (workStop.holds('rings')) return;
  for (const { wanted, since } of takeWaiting(services)) {
    const { conversationId, agentId } = wanted;
    if (!services.chats.get(conversationId) || hasLeftChat(services, conversationId, agentId)) continue;
    const isOld = clock.now() - since > waitsMs;
    void guardedAsync(log, 'queued ring failed', async () => {
      const { state, note } = isOld ? tooLate : await ringPerson(services, wanted);
      if (state === 'refused') tellUnrung(services, wanted, note);
    });
  }
}

function tellUnrung({ wakes }: Services, { agentId, conversationId, whose, why }: RingWanted, note: string): void {
  wakes.wake({
    wokenBy: whose,
    agentId,
    reason: 'message',
    conversationId,
    coalesceKey: chatCoalesceKey(conversationId),
    note: `My queued call about "${why.replaceAll('"', "'")}" did not ring: ${note}`,
  });
}

const waitingKey = ['calls', 'waitingRings'] as const;

interface WaitingRing {
  wanted: RingWanted;
  since: number;
}

type Needs = Pick<Services, 'kv' | 'clock'>;

/** The agent was promised a ring once the one of now is over, so a restart must not forget it. */
function keepWaiting({ kv, clock }: Needs, wanted: RingWanted): void {
  const waiting = kv.get<WaitingRing[]>(...waitingKey) ?? [];
  kv.set(...waitingKey, [...waiting, { wanted, since: clock.now() }], clock.now());
}

/** All that wait; they wait no longer. */
function takeWaiting(services: Services): WaitingRing[] {
  const { kv } = services;
  const waiting = kv.get<WaitingRing[]>(...waitingKey) ?? [];
  if (waiting.length > 0) kv.delete(...waitingKey);
  return waiting.map(({ wanted, since }) => {
    const ofChat = () => lastingWords(wordsOfChat(services, wanted.agentId, wanted.conversationId));
    return { since, wanted: { ...wanted, whose: storedWords(wanted.whose) ?? ofChat() } };
  });
}

/** Of the whole company, more than most write in an hour. */
const linesLookedAt = 1000;
const restMs = hourMs;
const maxMissed = 2;

/** Whether the person has declined the agent's last ring or let two pass, within the hour and with no word since. */
function rangInVain({ chats, clock }: Pick<Services, 'chats' | 'clock'>, agentId: string, person: string): boolean {
  const now = clock.now();
  let missed = 0;
  for (const line of chats.messageStore.newest(linesLookedAt)) {
    const isTheirs = line.kind === 'text' && line.authorId === person && isInOwnWords(line);
    if (line.createdAt <= now - restMs || isTheirs) return false;
    const record = callRecordOf(line);
    const { ring } = record ?? {};
    if (!record || !ring || (ring.person ?? humanId) !== person) continue;
    if (ring.by !== agentId && !ring.also?.includes(agentId)) continue;
    const state = callStateAt(record, now);
    if (state === 'declined') return true;
    if (state !== 'missed') return false;
    if (++missed === maxMissed) return true;
  }
  return false;
}
