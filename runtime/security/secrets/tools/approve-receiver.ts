import { OstrelError } from '../../../../common/errors.ts';
import { secretHandle } from '../../../../common/secrets/secret-handles.ts';
import { listText } from '../../../../common/text/present-texts.ts';
import { quoted } from '../../../../common/text/wording.ts';
import { webHost } from '../../../net/sites.ts';
import type { ToolRun } from '../../../tools/tool-context.ts';
import { colleagueView } from '../../../visibility/colleague-turn.ts';
import { stepFingerprint } from '../../step-fingerprint.ts';
import { foreignLogin } from '../foreign-site.ts';

const unknownText =
  'BLOCKED – not executed. This part of the page has no address, so nobody can say which site would get the secret. Nothing was entered.';

/**
 * Asks before a stored value goes to a site other than the one it was saved for, in every mode: a page may ask for the
 * password of another site. The same for one without an address, where the question about this step named another site.
 * Throws the refusal. `by`: what would hand it over.
 */
export async function approveReceiver(
  context: ToolRun,
  secretId: string,
  host: string,
  by = 'Browser on ',
): Promise<void> {
  const { services, agent, conversationId: chatId, taskId, runId, signal } = context;
  const found = services.secrets.find(secretId);
  const foreign = found && foreignLogin(found, host, context.yes);
  if (!foreign) return;
  if (!host) throw new OstrelError('forbidden', unknownText);
  await refuseOthersHandle(context, secretId, host);

  const { login, source } = foreign;
  const { id, site } = login;
  const whose = source ? `which belongs to ${webHost(source)}` : `which was asked about for ${context.yes.named?.site}`;
  const answer = await services.security.gate({
    agentId: agent.id,
    agentName: agent.name,
    capability: 'accounts',
    summary: `${by}${site}: would give ${site} the ${found.group?.kind === 'login' ? 'login' : 'secret'} ${quoted(services.secrets.nameOf(id) ?? login.label, 120)}, ${whose}`,
    fingerprint: stepFingerprint('browser.login', { id, site }),
    login,
    chatId,
    taskId,
    runId,
    signal,
  });
  if (!answer.ok) throw new OstrelError('forbidden', answer.text);
}

/**
 * A text shows one handle for a password that several accounts have, which may be another account's. The site has one of its
 * own then, and goes on with it when either password changes.
 */
async function refuseOthersHandle({ services, runId }: ToolRun, secretId: string, host: string): Promise<void> {
  const own = colleagueView(services, runId) ? [] : await services.secrets.alikeAt(secretId, host);
  if (own.length === 0) return;
  const names = own.map(({ id }) => `${secretHandle(id)} (${services.secrets.nameOf(id)})`);
  throw new OstrelError(
    'forbidden',
    `${secretHandle(secretId)} is of another account with the same password. ${host} has ${listText(names)}, whose handle I use there. Nothing was entered.`,
  );
}
