import { botTokenPattern } from '../../../../common/bridges/telegram-forms.ts';
import { rejectParam } from '../../../../common/fields/params.ts';
import { systemId } from '../../../../common/ids.ts';
import type { SecretVault } from '../../../security/secrets/secret-vault.ts';
import type { TelegramBot } from '../api/read-update.ts';
import { botIdOf } from '../polling/telegram-streams.ts';

/** A bot's token: the secret that holds it, or else the token itself. */
export interface GivenToken {
  secretId?: string;
  botToken?: string;
}

/** Only what has a token's form goes to Telegram: a handle could name any secret. */
export async function plainToken(
  secrets: SecretVault,
  { secretId, botToken = '' }: GivenToken,
  host: string,
): Promise<string> {
  const token = (secretId ? await secrets.use(secretId, systemId, host) : botToken).trim();
  return botTokenPattern.test(token) ? token : rejectParam(secretId ? 'secretId' : 'botToken', 'a Telegram bot token');
}

/** Keeps the token in the vault, in place of an older one of the same bot. Gives the secret's id. */
export async function storeBotToken(
  secrets: SecretVault,
  token: string,
  { username }: TelegramBot,
  host: string,
): Promise<string> {
  const label = `Telegram bot ${username ? `@${username}` : botIdOf(token)}`;
  const known = secrets.list().find((secret) => secret.label === label && secret.kind === 'token' && !secret.group);
  const { id } = await secrets.save({ id: known?.id, label, kind: 'token', value: token, source: host });
  return id;
}
