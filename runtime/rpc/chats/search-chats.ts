import type { SearchHit } from '../../../common/chats/answers.ts';
import { type Params, readOptionalId, readOptionalNumber, readString } from '../../../common/fields/params.ts';
import { chatTitleOf } from '../../org/names.ts';
import type { RpcContext } from '../../server/rpc/rpc-context.ts';
import type { RpcRegistry } from '../../server/rpc/rpc-registry.ts';
import { chatCallerOf } from '../callers/chat-caller.ts';
import { is, nullable, takes } from '../schema.ts';

const searchParams = takes(
  'Searches the lines of all chats, or of one; the best matches come first.',
  { text: is.text(200), conversationId: nullable(is.id), limit: nullable(is.integer(1, 100)) },
  ['text'],
);

// Of a colleague's hits, those in chats or times hidden from them are dropped afterwards.
const personOversampling = 4;

export function addSearchChats(registry: RpcRegistry): void {
  registry.add('chats.search', { agent: 'open', person: 'member', params: searchParams }, searchChats);
}

function searchChats(params: Params, context: RpcContext): SearchHit[] {
  const { services } = context;
  const caller = chatCallerOf(context);
  const text = readString(params, 'text', { max: 200 });
  const conversationId = readOptionalId(params, 'conversationId');
  if (conversationId && caller.person) caller.reads(conversationId);
  const limit = readOptionalNumber(params, 'limit', { min: 1, max: 100 }) ?? 30;
  const hits = services.chats.search(text, {
    conversationId,
    memberId: caller.person?.role === 'member' ? caller.id : undefined,
    limit: caller.person ? limit * personOversampling : limit,
  });

  const readable = new Map<string, { from: number; title: string }>();
  for (const id of new Set(hits.map(({ message }) => message.conversationId))) {
    const access = caller.access(id);
    if (access) readable.set(id, { from: access.from, title: chatTitleOf(services, id, caller.id) });
  }
  return hits
    .flatMap(({ message, snippet }) => {
      const chat = readable.get(message.conversationId);
      if (!chat || message.createdAt < chat.from) return [];
      return { message: caller.message(message), conversationTitle: chat.title, snippet };
    })
    .slice(0, limit);
}
