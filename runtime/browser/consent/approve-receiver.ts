import { OstrelError } from '../../../common/errors.ts';
import { firstChars } from '../../../common/text/cut-text.ts';
import { isOwnSite, registrableDomain, siteSources, webHost } from '../../security/secrets/sites.ts';
import { stepFingerprint } from '../../security/step-fingerprint.ts';
import type { ToolContext } from '../../tools/tool-context.ts';

const unknownText =
  'BLOCKED – not executed. This part of the page has no address, so nobody can say which site would get the secret. Nothing was entered.';

/**
 * Asks before a stored value goes to a site other than the one it was saved for, in every mode: a page may ask for the
 * password of another site. Throws the refusal.
 */
export async function approveReceiver(context: ToolContext, secretId: string, host: string): Promise<void> {
  const { services, agent, conversationId: chatId, taskId, runId, signal } = context;
  const { row, group } = services.secrets.find(secretId) ?? {};
  const sources = siteSources(row?.source, group?.source);
  const [source] = sources;
  if (!row || !source || sources.some((one) => isOwnSite(host, one))) return;
  if (!host) throw new OstrelError('forbidden', unknownText);

  const { id, label: name } = group ?? row;
  const label = firstChars(name, 60);
  // Of a long name, only the end says whose it is.
  const owned = registrableDomain(host);
  const site = owned && owned !== registrableDomain(source) ? owned : host;
  const answer = await services.security.gate({
    agentId: agent.id,
    agentName: agent.name,
    capability: 'accounts',
    summary: `Browser on ${site}: would give ${site} the ${group?.kind === 'login' ? 'login' : 'secret'} "${label}", which belongs to ${webHost(source)}`,
    fingerprint: stepFingerprint('browser.login', { id, site }),
    login: { id, label, site },
    chatId,
    taskId,
    runId,
    signal,
  });
  if (!answer.ok) throw new OstrelError('forbidden', answer.text);
}
