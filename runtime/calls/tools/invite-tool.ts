import { calledBy } from '../../../common/chats/mentions.ts';
import { throwBadRequest } from '../../../common/errors.ts';
import { is } from '../../../common/fields/is.ts';
import { isHumanId } from '../../../common/ids.ts';
import type { CallInvited } from '../../../common/methods/calls.ts';
import { meantBy, severalText } from '../../../common/named.ts';
import type { RingAlert } from '../../../common/records/call.ts';
import { brief } from '../../../common/text/cut-text.ts';
import { guestsStandApart, memberIdList } from '../../tools/chat-context.ts';
import { defineTool } from '../../tools/define-tool.ts';
import { resolveMemberIds } from '../../tools/resolve-members.ts';
import type { ToolContext } from '../../tools/tool-context.ts';
import { reversibleEffect } from '../../tools/tool-effect.ts';
import { filledText } from '../../tools/tool-fields.ts';
import { wordsOfTurn } from '../../turns/input/words-of.ts';
import { agentsFor, readerOfTurn } from '../../visibility/company-lists.ts';
import { leaderOfWork } from '../../visibility/partner.ts';
import { hasOwner } from '../hub/call-people.ts';
import type { LiveCall } from '../hub/live-call.ts';
import { whyNotInCall } from '../log/call-chat.ts';
import { ringIntoCall } from '../ring/ring-into-call.ts';
import { ringPerson } from '../ring/ring-request.ts';
import {
  alertField,
  callFor,
  callIdField,
  cleanWords,
  devicesField,
  hearersOfCall,
  noCallText,
  wantedDevices,
} from './call-fields.ts';

const mostNames = 5;

/** `note`: what became of the wish to ring the person, when nothing rings now. */
type Invited = CallInvited & { note?: string };

interface Ringing {
  why: string;
  devices?: 'auto' | readonly string[];
  alert?: RingAlert;
}

export const inviteTool = defineTool({
  name: 'call.invite',
  description:
    'Brings agents into the call I am in (my voice says who and why), or rings a person into it. Not in the call myself: I knock, and the person lets me in or not.',
  fields: {
    callId: callIdField,
    agents: is.texts(mostNames, 120).maybe().about('Agents to bring in, by id or name. Leave out to knock myself.'),
    people: is
      .texts(mostNames, 120)
      .maybe()
      .about("People to ring into the call: 'human' (the person) or a colleague of the call's chat, by id or name."),
    why: filledText(200).about('Said in the call and shown beside the new face.'),
    devices: devicesField.about("For the person: 'auto' or device ids, names or numbers (devices.list)."),
    alert: alertField.about('For people: sound (default) or display only. At night it is display only.'),
  },
  category: 'think',
  does: 'adds',
  shows: 'theirs',
  needs: {},
  refusedToGuests: guestsStandApart,
  reaches({ callId, people }, context) {
    const called = resolveMemberIds(context, memberIdList({ members: people }));
    return { ...hearersOfCall(context, callId), people: Array.isArray(called) ? called : [] };
  },
  describe: ({ agents = [], people = [], callId }) =>
    reversibleEffect(`Bring into the call: ${brief([...agents, ...people].join(', ') || 'me', 80)}`, callId),
  async run({ callId, agents = [], people = [], why: given, devices, alert }, context) {
    const why = cleanWords(given, 200);
    if (!why) throwBadRequest('why says why they should join (1-200 characters).');
    const call = callFor(context, callId);
    if (!call) throwBadRequest(`${noCallText(callId)}${callId ? '' : ' To ring the person: chat.call.'}`);
    const result: Invited = { added: [], knocked: [], ringing: [], refused: [] };
    if (call.agent(context.agent.id)?.role !== 'in') {
      const notYet = [...agents, ...people].map((name) => ({ name, why: 'I am not in the call myself yet' }));
      return { ok: true, ...knock(context, call, why, result), refused: notYet };
    }
    for (const name of agents) invite(context, call, name, why, result);
    for (const name of people) await ringIn(context, call, name, { why, devices, alert }, result);
    return { ok: true, ...result };
  },
});

function knock({ services, agent, runId }: ToolContext, call: LiveCall, why: string, result: CallInvited) {
  const by = `agent:${agent.id}`;
  const reason = whyNotInCall(services, call.state.conversationId, agent.id, { by, purpose: 'knocking' });
  if (reason) throwBadRequest(`I cannot come into this call: ${reason}. I write in the chat instead.`);
  services.calls.live.hub.knock(call, agent.id, { why, whose: wordsOfTurn(services, runId) });
  const note =
    'I knock: the person sees my name and why, and my voice asks them. When they let me in, the call reaches me as my live call section.';
  return { ...result, knocked: [agent.name], note };
}

function invite(
  { services, agent, runId }: ToolContext,
  call: LiveCall,
  given: string,
  why: string,
  result: CallInvited,
) {
  const active = agentsFor(services, readerOfTurn(services, runId)).filter(
    ({ archivedAt }) => archivedAt === undefined,
  );
  const meant = meantBy(given, active, calledBy);
  if (meant.is === 'several') {
    result.refused.push({ name: given, why: severalText(given, meant.things) });
    return;
  }
  const invited = meant.is === 'one' ? meant.thing : undefined;
  if (invited?.id === agent.id) return;
  const refuse = (reason: string) => void result.refused.push({ name: invited?.name ?? given, why: reason });
  if (!invited) return refuse('no active agent by this id or name');
  if (call.agent(invited.id)?.role === 'in') return refuse('already in the call');
  const by = `agent:${agent.id}`;
  const reason = whyNotInCall(services, call.state.conversationId, invited.id, { by });
  if (reason) return refuse(reason);
  services.calls.live.hub.setRole(call, { agentId: invited.id, role: 'in', by, why });
  call.speakingOrder.say(agent.id, `${invited.name} is in the call now: ${services.secrets.redact(why)}`);
  result.added.push(invited.name);
}

async function ringIn(context: ToolContext, call: LiveCall, given: string, ringing: Ringing, result: Invited) {
  const { services, agent } = context;
  const { why, alert = 'sound' } = ringing;
  const refuse = (reason: string) => void result.refused.push({ name: given, why: reason });
  const isOwner = ['the person', 'person'].includes(given.trim().toLowerCase());
  const own = services.pcs.person();
  const ids = isOwner ? [leaderOfWork(services, context)] : resolveMemberIds(context, [given]);
  if (!Array.isArray(ids)) return refuse(ids.refused);
  const [id = ''] = ids;
  if (!isHumanId(id)) return refuse('an agent, not a person – name it under agents');
  if (id !== own) {
    const rung = await ringIntoCall(services, call, { personId: id, why, alert, agentId: agent.id });
    if ('why' in rung) refuse(rung.why);
    else result.ringing.push(rung);
    return;
  }
  if (hasOwner(call, own)) return refuse('already in the call');
  const devices = wantedDevices(ringing.devices);
  const { conversationId } = call.state;
  const whose = wordsOfTurn(services, context.runId);
  const rung = await ringPerson(services, {
    conversationId,
    person: own,
    agentId: agent.id,
    whose,
    why,
    devices,
    alert,
  });
  if (rung.state === 'refused') refuse(rung.note);
  else if (rung.state !== 'ringing') result.note = rung.note;
  else {
    // Others are not told what devices the owner has.
    const named = readerOfTurn(services, context.runId).isOwner ? rung.ringing : [];
    result.ringing.push({ person: own, devices: named.map(({ name }) => name) });
  }
}
