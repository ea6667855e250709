import { dropUndefined } from '../../../../common/columns.ts';
import { errorText } from '../../../../common/errors.ts';
import type { ReadOf } from '../../../../common/fields/fields.ts';
import { is } from '../../../../common/fields/is.ts';
import { maxSecretChars } from '../../../../common/records/secret.ts';
import { secretHandle, secretIdOf } from '../../../../common/secrets/secret-handles.ts';
import { firstChars } from '../../../../common/text/cut-text.ts';
import { messageAt } from '../../../org/chats/tools/find-message.ts';
import { requireToolChat } from '../../../tools/chat-context.ts';
import { defineTool } from '../../../tools/define-tool.ts';
import type { ToolContext } from '../../../tools/tool-context.ts';
import { reversibleEffect } from '../../../tools/tool-effect.ts';
import { filledText } from '../../../tools/tool-fields.ts';
import { checkChangeableMessage } from '../capture/secrets-from-message.ts';
import { replaceWholeValue } from '../masking/whole-value.ts';
import { freeSecretId } from '../vault/new-secret-id.ts';
import { hideValue } from '../vault/without-values.ts';
import { secretFields } from './secret-fields.ts';
import { handlesByField, secretName } from './secret-names.ts';

const fields = {
  name: secretFields.name,
  description: secretFields.description,
  value: filledText(maxSecretChars),
  kind: is
    .oneOf(['api_key', 'token', 'password', 'card', 'note', 'totp'])
    .maybe()
    .about('Default api_key; totp: a 2FA setup key whose handle fills the current code.'),
  username: filledText(320).maybe().about('With a password: a login.'),
  route: secretFields.route,
  id: is.text(60).maybe().about('A suggested id, e.g. "github-ci-token".'),
  tags: secretFields.tags,
  source: is.text(200).maybe().about('Where it came from.'),
  seq: is
    .integer(1)
    .maybe()
    .about('A chat message (#seq) that shows the value: it shows the handle there from then on.'),
  chatId: is.text().maybe().about('Default this chat.'),
};

type SaveArgs = ReadOf<typeof fields>;

export const saveSecretTool = defineTool({
  name: 'secrets.save',
  description:
    'Stores a secret in the encrypted catalog the moment I get one and returns its handle. Every agent can use it, the route and id are chosen for me, and I keep the value here, nowhere else; a value already stored returns its handle.',
  fields,
  category: 'write_local',
  does: 'changes',
  shows: 'theirs',
  needs: { gate: 'accounts' },
  vaultArgs: ['value'],
  refusedNow: (_, { value }) =>
    secretIdOf(value) ? 'Give the value itself, not a handle (that one is already stored).' : undefined,
  describe({ name, route, value }) {
    const shown = firstChars(hideValue(name, value).replace(/["\s]+/g, ' '), 60);
    return reversibleEffect(
      `Save the secret "${shown}" in the catalog${route ? ` (route ${firstChars(route, 40)})` : ''}`,
    );
  },
  run(args, context) {
    return context.services.secrets.captures.run(async () => {
      const { valueId, answer } = (await alreadyStored(args, context)) ?? (await store(args, context));
      return dropUndefined({ ok: true, ...answer, message: showHandleInMessage(args, valueId, context) });
    });
  },
});

async function alreadyStored({ value }: SaveArgs, { services: { secrets } }: ToolContext) {
  const found = secrets.find((await secrets.holding(value))[0] ?? '');
  if (!found) return undefined;
  const { id } = found.row;
  const name = secretName(secrets.info(found.row, found.group));
  const note = 'That value is already stored; nothing new was saved. Use this handle.';
  return { valueId: id, answer: { id, handle: secretHandle(id), name, note } };
}

async function store(args: SaveArgs, { services: { secrets }, agent }: ToolContext) {
  const { name: label, description, value, username, route, tags } = args;
  const isFree = (text: string) => hideValue(text, value) === text;
  const wanted = args.id && isFree(args.id) && !args.id.includes('secret://') ? args.id : undefined;
  const id = freeSecretId(secrets.store, (taken) => secrets.store.hasId(taken), hideValue(label, value, ' '), wanted);
  const source = hideValue(args.source ?? '', value).trim() || undefined;
  const entry = { id, label, description, route, tags, source };
  if (username === undefined) {
    const saved = await secrets.save({ ...entry, kind: args.kind ?? 'api_key', value, createdBy: agent.id });
    const note = 'Stored in the catalog. I use it by its handle everywhere, without typing it out or copying it.';
    return { valueId: id, answer: { id, handle: secretHandle(id), name: saved.label, route: saved.route, note } };
  }
  const fields = [
    { field: 'username', kind: 'text', value: username.trim() },
    { field: 'password', kind: 'password', value },
  ];
  const saved = await secrets.saveGroup({ ...entry, kind: 'login', fields }, { createdBy: agent.id });
  const note =
    'Stored in the catalog as a login. I use each field by its handle everywhere, without typing it out or copying it.';
  return {
    valueId: saved.fields.find(({ field }) => field === 'password')?.id ?? id,
    answer: { id, name: saved.group.label, route: saved.group.route, handles: handlesByField(saved.fields), note },
  };
}

/** Never throws: the secret is stored whatever becomes of the message. */
function showHandleInMessage({ seq, chatId, value }: SaveArgs, id: string, context: ToolContext): string | undefined {
  if (seq === undefined) return undefined;
  const { chats } = context.services;
  try {
    const message = messageAt(context.services, requireToolChat(context, chatId), seq);
    if (!message) return `No message #${seq} in that chat.`;
    checkChangeableMessage(message);
    const body = replaceWholeValue(message.body, value, secretHandle(id));
    if (body === message.body) return `Message #${seq} does not hold the value as a whole.`;
    chats.edit(message.id, body, message.authorId);
    return `Message #${seq} shows the handle now.`;
  } catch (error) {
    return errorText(error);
  }
}
