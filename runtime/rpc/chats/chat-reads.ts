import { chatCallerOf } from '../callers/chat-caller.ts';
import type { Handler } from '../registrar.ts';
import { listPersonChats } from './colleagues/list-person-chats.ts';

export const listChats: Handler<'chats.list'> = (params, context) => {
  const { person } = chatCallerOf(context);
  return person ? listPersonChats(context.services, person) : context.services.chats.list({ ...params });
};

export const getChat: Handler<'chats.get'> = (params, context) => {
  const caller = chatCallerOf(context);
  return caller.summary(context.services.chats.summary(caller.reads(params.id).chat.id));
};
