import { errorText } from '../../../common/errors.ts';
import type { ConnectedApp } from '../../connectors/connected-apps.ts';
import { githubSecretId } from '../../models/github-sign-in.ts';
import { ifBuilt } from '../../not-built.ts';
import { secretHandleIds } from '../../security/secret-handles.ts';
import { guardedAsync } from '../../storage/log/log.ts';
import type { Services } from '../services.ts';
import { githubSite } from './github-site.ts';

/** Hands the apps over at every sign-in. The function it gives stops that, and ends a sign-in under way. */
export function watchGitHubSignIn(s: Services): () => void {
  const github = ifBuilt(s.github);
  const stopObserving = github?.observe(({ state }) => {
    if (state === 'signed-in') void guardedAsync(s.log, 'github: apps not handed over', () => handOverGitHubApps(s));
  });
  return () => {
    stopObserving?.();
    github?.cancel();
  };
}

/** Moves the apps that reach GitHub with a pasted token onto the sign-in, and gives their number. */
export async function handOverGitHubApps(s: Services): Promise<number> {
  const { mcpHost } = githubSite();
  const apps = ifBuilt(s.apps)?.list() ?? [];
  const pasted = new Set<string>();
  let switched = 0;
  for (const app of apps.filter(({ transport, address }) => transport === 'http' && address === mcpHost)) {
    const { id, name, transport } = app;
    try {
      for (const secretId of tokensOf(s, app)) pasted.add(secretId);
      await s.apps.mutate({ kind: 'setToken', id, name, transport, secretId: githubSecretId });
      switched++;
    } catch (error) {
      s.log.warn('github: connected app not switched to the sign-in', { app: id, error: errorText(error) });
    }
  }
  if (pasted.size > 0) await removeUnused(s, pasted);
  return switched;
}

function tokensOf({ apps }: Services, app: ConnectedApp): string[] {
  const { headers = {} } = apps.connectors().find(({ id }) => id === app.id) ?? {};
  return Object.entries(headers).flatMap(([name, value]) =>
    /^authorization$/i.test(name) ? secretHandleIds(value) : [],
  );
}

async function removeUnused(s: Services, pasted: Set<string>): Promise<void> {
  // The same token may be the key of a model provider in the settings.
  const inUse = new Set([githubSecretId, ...secretHandleIds(JSON.stringify([s.apps.connectors(), s.settings.get()]))]);
  for (const { id, createdBy, group } of s.secrets.list()) {
    if (!pasted.has(id) || inUse.has(id) || createdBy || group) continue;
    try {
      await s.secrets.remove(id);
    } catch {
      // It stays in the vault, where the person can remove it.
    }
  }
}
