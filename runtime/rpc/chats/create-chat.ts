import {
  type Params,
  readIdList,
  readOptionalId,
  readOptionalIdList,
  readOptionalString,
  rejectParam,
} from '../../../common/fields/params.ts';
import { humanId } from '../../../common/ids.ts';
import type { Conversation } from '../../../common/records/conversation.ts';
import type { Person } from '../../../common/records/person.ts';
import { callingAgentId } from '../../../common/rpc.ts';
import type { RpcContext } from '../../server/rpc/rpc-context.ts';
import type { RpcRegistry } from '../../server/rpc/rpc-registry.ts';
import type { Services } from '../../services.ts';
import { chatCallerOf } from '../callers/chat-caller.ts';
import { rememberLastChat } from '../callers/last-chat.ts';
import { is, nullable, takesOnly } from '../schema.ts';
import { classifyMembers, requireStartChats } from './colleagues/person-rights.ts';
import { postAgentLine } from './messages/agent-line.ts';
import { maxBodyLength } from './messages/line-params.ts';

const createParams = takesOnly(
  'Starts a chat with agents and colleagues, and posts its first line when one is given.',
  {
    title: nullable(is.text(120)),
    room: nullable({ enum: [true] }),
    agentIds: is.list(is.text(), 50),
    spaceId: nullable(is.id),
    firstMessage: nullable(is.text()),
    people: nullable(is.list(is.text(), 50)),
  },
);

export function addCreateChat(registry: RpcRegistry): void {
  registry.add('chats.create', { agent: 'open', person: 'member', params: createParams }, createChat);
}

function createChat(params: Params, context: RpcContext): Conversation {
  const { services } = context;
  const { chats } = services;
  const { id: createdBy, person } = chatCallerOf(context);
  if (person) requireStartChats(person);
  const agentIds = readIdList(params, 'agentIds', 50);
  const people = readOptionalIdList(params, 'people', 50) ?? [];
  const who = person
    ? personsChatMembers(services, person, [...agentIds, ...people])
    : { agentIds, people, spaceId: readOptionalId(params, 'spaceId') };
  const title = readOptionalString(params, 'title', { max: 120, allowEmpty: true });
  const settings = params.room === true ? { room: true } : {};
  const body = readOptionalString(params, 'firstMessage', { max: maxBodyLength, multiline: true, allowEmpty: true });

  // An agent's first line is its own, so it joins the chat.
  const speaker = body?.trim() ? callingAgentId(context.scope) : undefined;
  if (speaker) who.agentIds.push(speaker);
  const id = services.db.tx(() => {
    const { id } = chats.create({ ...who, title, settings, createdBy });
    if (speaker) postAgentLine(services, id, speaker, { body });
    else if (body?.trim()) chats.send({ conversationId: id, authorId: createdBy, body });
    return id;
  });
  rememberLastChat(context, id);
  return person ? { ...chats.require(id), createdBy: humanId, settings } : chats.require(id);
}

/** The owner is in a colleague's chat only when named. */
function personsChatMembers(services: Services, person: Person, ids: string[]) {
  const { agentIds, people, owner } = classifyMembers(services, person, ids);
  if (agentIds.length === 0 && people.length === 0 && !owner) rejectParam('agentIds', 'at least one agent or person');
  return { agentIds, people: [person.id, ...people], humans: owner };
}
