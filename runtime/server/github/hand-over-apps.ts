import { errorText } from '../../../common/errors.ts';
import { githubSecretId } from '../../../common/methods/github.ts';
import { secretHandleIds } from '../../../common/secrets/secret-handles.ts';
import { tryParseUrl } from '../../../common/web-hosts.ts';
import { guardedAsync } from '../../../machine/log/log.ts';
import { usesOfSecrets } from '../../security/secrets/uses-of-secrets.ts';
import type { Services } from '../../services.ts';
import type { HttpConnector } from '../../storage/connectors/connector.ts';
import { githubSite } from './github-site.ts';

/** Hands the apps over at every sign-in. The function it gives stops that, and ends a sign-in under way. */
export function watchGitHubSignIn(services: Services): () => void {
  const { github } = services;
  const stopObserving = github.observe(({ state }) => {
    if (state === 'signed-in')
      void guardedAsync(services.log, 'github: apps not handed over', () => handOverGitHubApps(services));
  });
  return () => {
    stopObserving();
    github.cancel();
  };
}

/** Moves the apps that reach GitHub with a pasted token onto the sign-in, and gives their number. */
export function handOverGitHubApps(services: Services): number {
  const { mcpHost } = githubSite(services.outside);
  const pasted = new Set<string>();
  let switched = 0;
  for (const app of services.apps.connectors()) {
    if (app.transport !== 'http' || tryParseUrl(app.url)?.host !== mcpHost) continue;
    const { id, name, transport } = app;
    try {
      for (const secretId of tokensOf(app)) pasted.add(secretId);
      services.apps.mutate({ kind: 'setToken', id, name, transport, secretId: githubSecretId });
      switched++;
    } catch (error) {
      services.log.warn('github: connected app not switched to the sign-in', { app: id, error: errorText(error) });
    }
  }
  if (pasted.size > 0) removeUnused(services, pasted);
  return switched;
}

function tokensOf({ headers = {} }: HttpConnector): string[] {
  return Object.entries(headers).flatMap(([name, value]) =>
    /^authorization$/i.test(name) ? secretHandleIds(value) : [],
  );
}

function removeUnused(services: Services, pasted: Set<string>): void {
  // The same token may be the key of a model account.
  const inUse = usesOfSecrets(services);
  for (const { id, createdBy, group } of services.secrets.list()) {
    if (!pasted.has(id) || inUse.has(id) || createdBy || group) continue;
    try {
      services.secrets.remove(id);
    } catch {
      // It stays in the vault, where the person can remove it.
    }
  }
}
