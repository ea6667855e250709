import { dropUndefined, type EachField, eachField } from '../../../common/columns.ts';
import { isId } from '../../../common/ids.ts';
import { asNumber, asObject, asObjects, asText, type JsonObject } from '../../../common/json.ts';
import { normalizeEffort } from '../../../common/models/effort-levels.ts';
import { normalizeOrigin, originScheduleId } from '../../../common/origin.ts';
import type { NextRoute } from '../../models/next-model.ts';
import { isForWhoeverMinds } from '../../org/delivery/routing/place-unaddressed.ts';
import { callOfWake, callWakeKey, chatCoalesceKey, unansweredKey } from '../../org/delivery/wake-keys.ts';
import { reminderKey } from '../../tasks/schedules/fire-schedule.ts';
import type { Unsigned, Wake, WakeReason, WakeRequest, WakeTrips } from '../../tasks/wakes/wake.ts';
import { isWayBack, type WayBack, wayBackKey, wayBackOf } from '../../turns/ways-back.ts';
import { sentWords } from '../../visibility/whose-words.ts';

/** A wake on its way to the PC where its agent works. */
export interface WakeWire extends Omit<Unsigned<WakeRequest>, 'dueAt' | 'coalesceKey' | 'trips'> {
  /** The milliseconds until it is due, for clocks differ. */
  dueIn?: number;
  id: string;
  hop: number;
  /** The wakes that became one with it. */
  joined?: { id: string; hop: number }[];
  /** The call in which it was given, and the lines in which it was asked for there. */
  call?: string;
  asked?: string[];
  /** By which the agent takes up what it had begun. */
  back?: WayBack;
  /** Of its chat, the lines that the agent has not read yet where it comes from. */
  lines?: string[];
  /** Those among them that turns there were given and have left. */
  left?: string[];
  /** The runs that were given these. */
  leftBy?: string[];
  /** What its giver wished for the turns on its task. */
  route?: Pick<NextRoute, 'effort' | 'temperature' | 'reason'>;
}

/** `ownId`: for what has never travelled. */
export function wakeToWire(wake: Unsigned<Wake>, ownId: string, now: number): WakeWire {
  const { agentId, reason, conversationId, taskId, note, origin, wokenBy, trips = { '': 0 } } = wake;
  // The clock may have been ahead when it was made.
  const dueIn = wake.dueAt - Math.max(now, wake.createdAt);
  const hops = new Map<string, number>();
  for (const [id, hop] of Object.entries(trips)) hops.set(id || ownId, Math.max(hop, hops.get(id || ownId) ?? 0));
  const given = callOfWake(wake.coalesceKey);
  const [first = { id: ownId, hop: 0 }, ...joined] = [...hops].map(([id, hop]) => ({ id, hop }));
  return dropUndefined({
    agentId,
    reason,
    conversationId,
    taskId,
    note,
    origin,
    wokenBy,
    ...first,
    dueIn: dueIn > 0 ? dueIn : undefined,
    back: wayBackOf(wake),
    call: given?.id,
    asked: given?.lines.length ? given.lines : undefined,
    joined: joined.length > 0 ? joined : undefined,
  } satisfies EachField<Omit<WakeWire, 'route' | 'lines' | 'left' | 'leftBy'>>);
}

/** What wakes the agent here; nothing when it names no agent or reason. */
export function wakeFromWire(wire: JsonObject, now: number): Unsigned<WakeRequest> | undefined {
  const text = (value: unknown) => asText(value).slice(0, maxId) || undefined;
  const [agentId, reason] = [text(wire.agentId), text(wire.reason)];
  if (!agentId || !reason) return undefined;
  const [conversationId, taskId, origin] = [text(wire.conversationId), text(wire.taskId), normalizeOrigin(wire.origin)];
  const note = asText(wire.note).slice(0, maxNote) || undefined;
  const callId = text(wire.call);
  const asked = Array.isArray(wire.asked) ? wire.asked.flatMap((id) => (isId(id) ? id : [])) : [];
  const ownKey = isWayBack(wire.back) && wayBackKey(wire.back, conversationId, taskId);
  const key =
    ownKey ||
    keyOf({ reason, conversationId, taskId, origin, note }) + (reason === 'child' ? `:${asText(wire.id)}` : '');
  return eachField({
    agentId,
    conversationId,
    taskId,
    origin,
    reason: reason as WakeReason,
    note,
    wokenBy: sentWords(wire.wokenBy),
    dueAt: now + Math.max(0, asNumber(wire.dueIn) ?? 0),
    // Joined, notes are cut to what fits in one.
    coalesceKey: callId ? callWakeKey(callId, asked) : key,
    trips: tripsOf(wire),
  });
}

const maxId = 200;
/** What an agent's parts have brought back is long. */
const maxNote = 24_000;
const maxJoined = 200;

/** As they are after this trip. */
function tripsOf(wire: JsonObject): WakeTrips | undefined {
  const trips = [wire, ...asObjects(wire.joined).slice(0, maxJoined)].flatMap(({ id, hop }) => {
    const [known, passed] = [asText(id), asNumber(hop)];
    return known && known.length <= maxId && passed !== undefined ? [[known, passed + 1] as const] : [];
  });
  return trips.length > 0 ? Object.fromEntries(trips) : undefined;
}

export function routeFromWire({ route }: JsonObject): WakeWire['route'] {
  const { effort, temperature, reason } = asObject(route);
  return eachField<NonNullable<WakeWire['route']>>({
    effort: normalizeEffort(effort),
    temperature: asNumber(temperature),
    reason: asText(reason).slice(0, maxId) || undefined,
  });
}

function keyOf({
  reason,
  conversationId,
  taskId,
  origin,
  note,
}: Omit<WakeRequest, 'agentId' | 'reason' | 'wokenBy'> & { reason: string }) {
  const scheduleId = originScheduleId(origin);
  if (scheduleId) return reminderKey(scheduleId);
  if (reason === 'message' && conversationId && !taskId) return chatCoalesceKey(conversationId);
  // Whoever answers the line withdraws it by this key.
  if (reason === 'review' && conversationId && isForWhoeverMinds(note)) return unansweredKey(conversationId);
  return ['linked', reason, conversationId ?? '', taskId ?? '', origin?.source ?? ''].join(':');
}
