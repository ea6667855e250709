import type { CatalogueApp } from '../../../../../common/connectors/app-catalogue.ts';
import { githubSecretId } from '../../../../../common/methods/github.ts';
import { tryParseUrl } from '../../../../../common/web-hosts.ts';
import { Button } from '../../../controls/button.tsx';
import { useBusyAction } from '../../../controls/hooks/use-busy-action.ts';
import { SettingsRow } from '../../../controls/layout/settings-row.tsx';
import { sectionOf } from '../../../controls/menus/menu-sections.ts';
import { runOrNotify, showToast } from '../../../controls/notices/toasts.ts';
import { appList } from '../../../data/lists.ts';
import { readGitHub, startGitHubSignIn } from '../github/github-sign-in.ts';
import { addServers } from './add-servers.ts';

export function CatalogRow({ app, onToken }: { app: CatalogueApp; onToken(): void }) {
  const { name, blurb, url, auth, tokenHint } = app;
  const [busy, run] = useBusyAction();
  const address = tryParseUrl(url)?.host;
  const connected = appList.items.value.some((one) => one.address === address);
  const withToken = !connected && tokenHint && sectionOf([{ label: 'Connect with a token', onSelect: onToken }]);
  const connect = () => (auth === 'github' ? connectGitHub(app) : addServers([{ name, entry: { url } }]));
  return (
    <SettingsRow label={name} hint={blurb} menu={withToken ? () => [withToken] : undefined}>
      {withToken && (
        <Button variant="ghost" onClick={onToken}>
          Use a token
        </Button>
      )}
      <Button busy={busy} disabled={connected} onClick={() => run(connect)}>
        {connected ? 'Connected' : 'Connect'}
      </Button>
    </SettingsRow>
  );
}

/** It uses the company's sign-in at GitHub. */
async function connectGitHub({ name, url }: CatalogueApp): Promise<void> {
  if ((await readGitHub()).state === 'signed-in') {
    const headers = { Authorization: `Bearer secret://${githubSecretId}` };
    return addServers([{ name, entry: { url, headers } }]);
  }
  await runOrNotify(async () => {
    await startGitHubSignIn();
    showToast({
      title: 'Sign in to GitHub first',
      body: 'The code is copied and GitHub is open. Then press Connect again.',
    });
  }, 'GitHub sign-in did not start');
}
