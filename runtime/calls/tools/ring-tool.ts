import { unsaidReasons } from '../../../common/calls/ring-reason.ts';
import { isDirectChat } from '../../../common/chats/direct-pair.ts';
import { calledBy } from '../../../common/chats/mentions.ts';
import { throwBadRequest } from '../../../common/errors.ts';
import type { ReadOf } from '../../../common/fields/fields.ts';
import { is } from '../../../common/fields/is.ts';
import { humanId, isHumanId } from '../../../common/ids.ts';
import { meantBy, severalText } from '../../../common/named.ts';
import { brief } from '../../../common/text/cut-text.ts';
import { openDirectChat } from '../../org/chats/direct/open-direct-chat.ts';
import { contextChatId, currentToolChat, guestsStandApart, requireToolChat } from '../../tools/chat-context.ts';
import { defineTool } from '../../tools/define-tool.ts';
import { requireMemberIds } from '../../tools/resolve-members.ts';
import type { ToolContext } from '../../tools/tool-context.ts';
import { reversibleEffect } from '../../tools/tool-effect.ts';
import { filledText } from '../../tools/tool-fields.ts';
import { wordsOfTurn } from '../../turns/input/words-of.ts';
import { colleagueView } from '../../visibility/colleague-turn.ts';
import { readerOfTurn } from '../../visibility/company-lists.ts';
import { leaderOfWork } from '../../visibility/partner.ts';
import { isOwnersAlone } from '../../visibility/whom-it-reaches.ts';
import { whyNotInCall } from '../log/call-chat.ts';
import { ringPerson } from '../ring/ring-request.ts';
import { callAgentsOf } from '../words/voice-agent.ts';
import { alertField, callOpenToTurn, cleanWords, devicesField, wantedDevices } from './call-fields.ts';

const mostAgents = 5;

const fields = {
  to: filledText().maybe().about('"human" or the person\'s name: ring them in my 1:1 with them.'),
  room: filledText().maybe().about('A room or group chat id: join its running call without ringing.'),
  why: filledText(200).maybe().about('Shows while it rings (needed to ring, except with to).'),
  say: is.text(600).maybe().about('My first sentence; default why.'),
  with: is.texts(mostAgents).maybe().about('Agents of the chat in the call from the start.'),
  chatId: is
    .text()
    .maybe()
    .about(
      'A chat instead of this one: a group or room joins, a 1:1 rings there (my 1:1 with them when they are not in it).',
    ),
  devices: devicesField.about(
    "'auto' (default): their phones and a PC they use now. Or device ids, names or numbers from devices.list – e.g. only the phone at night.",
  ),
  alert: alertField.about(
    'sound (default) rings; display shows the call without any sound or vibration. At night every ring is display only unless they allowed urgent phone rings.',
  ),
  urgent: is.boolean.maybe().about('It cannot wait: at night a phone may sound if they allowed it.'),
};

export const ringTool = defineTool({
  name: 'chat.call',
  description:
    'Ring the person, or join a room\'s call. to: "human" (or their name) rings them in my 1:1 with them, on their devices for 45 s; my live voice opens with say, else why. room: a room\'s or group chat\'s id – I join the call running there without ringing anyone; when nobody is in it I get "Nobody is in … now" and no call starts. chatId names the chat the same way: a group or room joins, a 1:1 rings there. With none of them: this chat – a 1:1 rings, a group or room joins. to goes alone, without room or chatId. Agents I bring into a running call with call.invite; colleagues cannot be rung directly yet.',
  fields,
  category: 'think',
  does: 'adds',
  shows: 'theirs',
  needs: {},
  refusedToGuests: guestsStandApart,
  refusedNow(context, args) {
    readCall(context, args);
    return undefined;
  },
  reaches: ({ room, chatId }, context) => ({ chats: [room ?? chatId ?? contextChatId(context) ?? []].flat() }),
  describe: ({ why = '', chatId }, context) =>
    reversibleEffect(`Call the person: ${brief(why, 80)}`, chatId ?? contextChatId(context)),
  async run(args, context) {
    const { to, chatId } = args;
    const { joins, why } = readCall(context, args);
    if (joins) return joinCall(context, joins, { ...args, why });
    const tried = to ? undefined : currentToolChat(context, chatId);
    const person = personOfWork(context);
    const place = tried && context.services.chats.isMember(tried, person) ? tried : ownChat(context, person);
    const isMoved = tried !== undefined && place !== tried;
    const { services, runId } = context;
    if (isOwnersAlone(services, runId, place))
      throwBadRequest(`${colleagueView(services, runId)?.why}. I ring nobody else.`);
    return ring(context, place, { ...args, why }, isMoved);
  },
});

/** `joins`: the chat whose call it joins; else it rings. */
function readCall(
  context: ToolContext,
  { to, room, chatId, why: given }: ReadOf<typeof fields>,
): { joins?: string; why: string } {
  if (to && (room || chatId)) throwBadRequest('to goes alone: ring with to, or join with room (or chatId).');
  if (room && chatId && room !== chatId) throwBadRequest('Name the room once: room or chatId.');
  const named = to ? undefined : (room ?? chatId);
  const { chats } = context.services;
  const chat = to ? undefined : chats.get(named ?? currentToolChat(context) ?? '');
  if (named && !chat) throwBadRequest('Room not found.');
  const words = cleanWords(given, 200);
  if (chat && (room || !isDirectChat(chat))) {
    requireToolChat(context, chat.id, { mustBeMember: false });
    if (chat.settings.room !== true && !chats.isMember(chat.id, context.agent.id))
      throwBadRequest('I am not a member of this room.');
    return { joins: chat.id, why: words };
  }
  if (to) requirePerson(context, to);
  const why = words || (to ? unsaidReasons.agent : '');
  return why ? { why } : throwBadRequest('why says what the call is about (1-200 characters).');
}

interface RingArgs {
  why: string;
  say?: string;
  with?: readonly string[];
  devices?: 'auto' | readonly string[];
  alert?: 'sound' | 'display';
  urgent?: boolean;
}

async function ring(context: ToolContext, chatId: string, args: RingArgs, isMoved: boolean) {
  const { services, agent } = context;
  const agents = companions(context, chatId, args.with ?? []);
  const current = services.calls.rings.current(chatId);
  if (current) {
    const note =
      current.state === 'ringing'
        ? 'My call already rings in this chat; when they pick up, my live voice opens with my first sentence. What I write there in a <chat> block now they read in the chat.'
        : 'A call already runs in this chat: what I write there in a <chat> block is read aloud to them.';
    return { ok: true, callId: current.callId, state: 'already', ringing: [], skipped: [], chatId, note };
  }
  const { why, alert = 'sound', urgent } = args;
  const say = cleanWords(args.say, 600) || undefined;
  const devices = wantedDevices(args.devices);
  const { isOwner } = readerOfTurn(services, context.runId);
  const {
    ringing: rings,
    skipped,
    ...rung
  } = await ringPerson(services, {
    whose: wordsOfTurn(services, context.runId),
    conversationId: chatId,
    person: personOfWork(context),
    agentId: agent.id,
    why,
    say,
    agents,
    devices,
    alert,
    urgent: urgent === true,
  });
  // Others are not told what devices the owner has.
  const devicesOf = isOwner ? { ringing: rings, skipped } : {};
  if (rung.state === 'refused') return { ok: false, ...rung, ...devicesOf, chatId };
  const list = rings.map(({ name, alert: how }) => `${name} (${how === 'sound' ? 'sound' : 'display only'})`);
  const where = isOwner ? ` on ${list.join(', ')}` : '';
  const ringing = `It rings for 45 s${where}. When they pick up, my live voice opens with my first sentence (say, else why) and carries the talk; their words reach me as their lines in this chat. A decline or no answer comes back to me as a turn.`;
  const moved = isMoved ? ' It rings in my 1:1 with them, as they are not in that chat.' : '';
  const untilIso = rung.until === undefined ? undefined : new Date(rung.until).toISOString();
  return {
    ok: true,
    ...rung,
    ...devicesOf,
    chatId,
    untilIso,
    note: (rung.state === 'ringing' ? ringing : rung.note) + moved,
  };
}

function joinCall(context: ToolContext, chatId: string, { why, say, with: others = [] }: RingArgs) {
  const { services, agent } = context;
  const { hub } = services.calls.live;
  const chat = services.chats.require(chatId);
  const call = hub.ofChat(chatId);
  if (!call) {
    if (services.calls.rings.current(chatId)?.state === 'running')
      throwBadRequest('The call in this room runs on another PC; I can join it from there.');
    return { ok: false, chatId, note: `Nobody is in ${chat.title || 'this room'} now.` };
  }
  callOpenToTurn(context, call);
  const by = `agent:${agent.id}`;
  const reason = whyNotInCall(services, chatId, agent.id, { by });
  if (reason) throwBadRequest(reason);
  hub.setRole(call, { agentId: agent.id, role: 'in', by, why: why || 'Joining the room' });
  const joined = { ok: true, chatId, callId: call.id, state: 'joined' };
  if (!say?.trim() && others.length === 0) return joined;
  const note =
    'say and with are for a call that I begin: here I speak with call.say, and call.invite brings others in.';
  return { ...joined, note };
}

function requirePerson(context: ToolContext, to: string): void {
  const [id = ''] = requireMemberIds(context, [to]);
  if (id === humanId) return;
  throwBadRequest(
    isHumanId(id)
      ? 'Calling a colleague directly is not available yet.'
      : 'Call agents into a running call with call.invite.',
  );
}

function ownChat({ services, agent }: ToolContext, person: string): string {
  return openDirectChat(services, agent.id, person);
}

/** Whoever leads the company and wants the work that the agent calls about. */
function personOfWork({ services, conversationId, taskId }: ToolContext): string {
  return leaderOfWork(services, { conversationId, taskId });
}

function companions({ services, agent }: ToolContext, chatId: string, names: readonly string[]): string[] {
  const others = callAgentsOf(services, chatId).filter(({ id }) => id !== agent.id);
  const found = names.slice(0, mostAgents).map((given) => {
    const other = meantBy(given, others, calledBy);
    if (other.is === 'one') return other.thing.id;
    const problem = `${given} is no agent of this chat besides me. with takes agents of the chat the call rings in.`;
    return throwBadRequest(other.is === 'several' ? severalText(given, other.things) : problem);
  });
  return [...new Set(found)];
}
