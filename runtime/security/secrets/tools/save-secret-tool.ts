import { dropUndefined } from '../../../../common/columns.ts';
import { errorText, throwBadRequest } from '../../../../common/errors.ts';
import type { ReadOf } from '../../../../common/fields/fields.ts';
import { is } from '../../../../common/fields/is.ts';
import { maxSecretChars } from '../../../../common/records/secret.ts';
import { secretHandle, secretIdOf } from '../../../../common/secrets/secret-handles.ts';
import { firstChars } from '../../../../common/text/cut-text.ts';
import { nameKey } from '../../../../common/text/name-text.ts';
import { listText } from '../../../../common/text/present-texts.ts';
import { joined } from '../../../../common/text/wording.ts';
import { siteHost, siteSources } from '../../../net/sites.ts';
import { messageAt } from '../../../org/chats/tools/find-message.ts';
import { requireToolChat } from '../../../tools/chat-context.ts';
import { defineTool } from '../../../tools/define-tool.ts';
import type { ToolContext, ToolRun } from '../../../tools/tool-context.ts';
import { reversibleEffect } from '../../../tools/tool-effect.ts';
import { filledText } from '../../../tools/tool-fields.ts';
import { colleagueView } from '../../../visibility/colleague-turn.ts';
import { checkChangeableMessage } from '../capture/secrets-from-message.ts';
import { replaceWholeValue } from '../masking/whole-value.ts';
import { isPaymentSecret } from '../secret-refusal.ts';
import { freeSecretId } from '../vault/new-secret-id.ts';
import type { GroupRow, SecretRow } from '../vault/secret-store.ts';
import { isSame } from '../vault/stored-as.ts';
import { hideValue } from '../vault/without-values.ts';
import { secretFields } from './secret-fields.ts';
import { handlesByField } from './secret-names.ts';
import { useSecrets } from './use-secrets.ts';

const fields = {
  name: secretFields.name,
  description: secretFields.description,
  value: filledText(maxSecretChars),
  kind: is
    .oneOf(['api_key', 'token', 'password', 'card', 'note', 'totp'])
    .maybe()
    .about(
      'Default api_key; password: one that a person chose; totp: a 2FA setup key whose handle fills the current code.',
    ),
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
    'Stores a secret in the encrypted catalog the moment I get one and returns its handle. Every agent can use it, the route and id are chosen for me, and I keep the value here, nowhere else; a value already stored returns its handle. A password that is used for several sites or accounts gets an entry for each: its handle may stand for the value.',
  fields,
  category: 'write_local',
  does: 'changes',
  shows: 'theirs',
  needs: {
    gate: 'accounts',
    secrets: true,
    byOt: ['secrets.save', 'secrets.saveGroup', 'secrets.capture', 'secrets.fromMessage'],
  },
  vaultArgs: ['value'],
  refusedNow: (context, args) =>
    args.kind === 'card' && args.username !== undefined
      ? 'Nothing was saved: a card has no username. I save it without one.'
      : storedHandle(context, args),
  describe({ name, route, value }) {
    const shown = firstChars(hideValue(name, value).replace(/["\s]+/g, ' '), 60);
    return reversibleEffect(
      `Save the secret "${shown}" in the catalog${route ? ` (route ${firstChars(route, 40)})` : ''}`,
    );
  },
  async run(given, context) {
    const args = secretIdOf(given.value) ? await passwordAgain(given, context) : given;
    return context.services.secrets.captures.run(async () => {
      const { valueId, answer } = (await alreadyStored(args, context)) ?? (await store(args, context));
      return dropUndefined({ ok: true, ...answer, message: showHandleInMessage(args, valueId, context) });
    });
  },
});

/** A password that is stored for one account reaches the agent as a handle, though the person gave it for another one, too. */
function storedHandle({ services, runId }: ToolContext, args: SaveArgs): string | undefined {
  const id = secretIdOf(args.value);
  if (!id) return undefined;
  const found = colleagueView(services, runId) ? undefined : services.secrets.find(id);
  if (!found || !isPlainPassword(found)) return 'Give the value itself, not a handle.';
  if (isSame(services.secrets, found.row, newValue(args)))
    return `That is stored already, as ${services.secrets.nameOf(id)}: I use its handle. For another site or account, source and username say which, and it gets an entry of its own.`;
  const isOpen = siteSources(found.row.source, found.group?.source).length === 0;
  return isOpen || siteHost(args.source ?? '') ? undefined : 'Give source: the site that this password is for, too.';
}

/** The person is asked where another site would get it. */
async function passwordAgain(args: SaveArgs, context: ToolRun): Promise<SaveArgs> {
  const site = siteHost(args.source ?? '');
  const { fill } = await useSecrets(context, [args.value], site ? { site, by: 'Secrets' } : undefined);
  // The new entry belongs to the very site that was asked about, and stays a password: a key would go to its neighbours, too.
  return { ...args, kind: 'password', value: fill(args.value.trim()), source: site ?? args.source };
}

/** Payment data stays where it is. */
function isPlainPassword({ row, group }: { row: SecretRow; group?: GroupRow }): boolean {
  const { kind, route } = row;
  return kind === 'password' && !isPaymentSecret({ kind, groupKind: group?.kind, route: group ? group.route : route });
}

function newValue({ name: label, kind, source, username }: SaveArgs) {
  const isLogin = username !== undefined && kind !== 'totp';
  return { label, source, username, isPassword: kind === 'password' || isLogin };
}

async function alreadyStored(args: SaveArgs, { services: { secrets } }: ToolContext) {
  const [row, ...others] = await secrets.storedAs({ ...newValue(args), value: args.value });
  if (!row) return undefined;
  if (others.length > 0) {
    const names = [row, ...others].map(({ id }) => `${secrets.nameOf(id)} (${secretHandle(id)})`);
    throwBadRequest(
      `Several accounts have that password: ${listText(names)}. I use the handle of the one that is meant, or name it with username.`,
    );
  }
  const { id } = row;
  const name = secrets.nameOf(id);
  // An agent that says nothing of the kind may have a password before it, which people use in several places.
  const isSure = args.kind !== undefined || nameKey(args.name) === nameKey(name ?? '');
  const note = joined(' ', [
    'That value is already stored; nothing new was saved. Use this handle.',
    !isSure && 'Where it is the password of something else, I save it once more with kind: "password".',
  ]);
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
  // Its handle fills the current code. As a password, the key itself would go to the site.
  const opens = args.kind === 'totp' ? 'totp' : 'password';
  const fields = [
    { field: 'username', kind: 'text', value: username.trim() },
    { field: opens, kind: opens, value },
  ];
  const saved = await secrets.saveGroup({ ...entry, kind: 'login', fields }, { createdBy: agent.id });
  const note =
    'Stored in the catalog as a login. I use each field by its handle everywhere, without typing it out or copying it.';
  return {
    valueId: saved.fields.find(({ field }) => field === opens)?.id ?? id,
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
    checkChangeableMessage(context.services, message);
    const body = replaceWholeValue(message.body, value, secretHandle(id));
    if (body === message.body) return `Message #${seq} does not hold the value as a whole.`;
    chats.edit(message.id, body, message.authorId, { hiddenBy: context.agent.id });
    return `Message #${seq} shows the handle now.`;
  } catch (error) {
    return errorText(error);
  }
}
