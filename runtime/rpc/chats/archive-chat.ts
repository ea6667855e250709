import type { Handler } from '../registrar.ts';

export const archiveChat: Handler<'chats.archive'> = ({ id }, { services }) => {
  services.chats.archive(id);
  return { ok: true };
};

export const unarchiveChat: Handler<'chats.unarchive'> = ({ id }, { services }) => {
  services.chats.unarchive(id);
  return { ok: true };
};

export const deleteChat: Handler<'chats.delete'> = ({ id }, { services }) => {
  services.chats.remove(id);
  return { ok: true };
};
