import type { FunctionComponent } from 'preact';
import { useState } from 'preact/hooks';
import { type CatalogueApp, findCatalogApps } from '../../../../../common/connectors/app-catalogue.ts';
import { githubSecretId } from '../../../../../common/methods/github.ts';
import { tryParseUrl } from '../../../../../common/web-hosts.ts';
import { Button } from '../../../controls/button.tsx';
import { SearchField } from '../../../controls/fields/search-field.tsx';
import { useBusyAction } from '../../../controls/hooks/use-busy-action.ts';
import { Dialog } from '../../../controls/layers/dialog.tsx';
import { Group } from '../../../controls/layout/group.tsx';
import { Rows } from '../../../controls/layout/rows.tsx';
import { SettingsRow } from '../../../controls/layout/settings-row.tsx';
import { sectionOf } from '../../../controls/menus/menu-sections.ts';
import { runOrNotify, showToast } from '../../../controls/notices/toasts.ts';
import { appList } from '../../../data/lists.ts';
import { canCall } from '../../../foundation/link/session.ts';
import { pcText } from '../../../foundation/pc-text.ts';
import { isOnPc } from '../../../foundation/platform.ts';
import { askManager } from '../../../tasks/ask-manager.ts';
import { readGitHub, startGitHubSignIn } from '../github/github-sign-in.ts';
import type { TokenTarget } from '../token-dialog.tsx';
import { AddByAddressForm } from './add-by-address-form.tsx';
import { AddMailForm } from './add-mail-form.tsx';
import { addServers } from './add-servers.ts';
import { PasteJsonForm } from './paste-json-form.tsx';

interface Way {
  title: string;
  Form: FunctionComponent<{ onClose(): void }>;
}

const ways = {
  address: { title: 'Add by address', Form: AddByAddressForm },
  paste: { title: 'Paste JSON', Form: PasteJsonForm },
  mail: { title: 'Add email', Form: AddMailForm },
} satisfies Record<string, Way>;

export function AddAppSection({ onToken }: { onToken(target: TokenTarget): void }) {
  const [search, setSearch] = useState('');
  const [way, setWay] = useState<Way>();
  const found = findCatalogApps(search);
  const close = () => setWay(undefined);
  const opener = (to: Way, label: string) => (
    <Button aria-haspopup="dialog" aria-label={to.title} onClick={() => setWay(to)}>
      {label}
    </Button>
  );
  return (
    <Group id="apps-add" title="Add an app">
      <SearchField label="Search apps" placeholder="Search apps" query={search} onQuery={setSearch} />
      <Rows>
        {found.map((app) => (
          <CatalogRow key={app.name} app={app} onToken={() => onToken(catalogueTarget(app))} />
        ))}
        {found.length === 0 && (
          <SettingsRow
            label={`"${search.trim()}" is not in this list`}
            hint="The AI can look for its MCP server or call its API directly"
          >
            <Button onClick={() => askManager(`Connect an app: ${search.trim()}`)}>Ask the AI</Button>
          </SettingsRow>
        )}
      </Rows>
      <Rows>
        <SettingsRow label="Add by address" hint={addressHint()}>
          {opener(ways.address, 'Add')}
        </SettingsRow>
        <SettingsRow
          label="Paste JSON"
          hint={`An mcpServers block; commands run on ${isOnPc ? 'this' : 'your'} PC and OAuth sign-in opens there`}
        >
          {opener(ways.paste, 'Paste')}
        </SettingsRow>
        {canCall('files.writePath') && canCall('system.root') && (
          <SettingsRow label="Add email" hint="A mailbox agents read, sort, draft and send from">
            {opener(ways.mail, 'Add')}
          </SettingsRow>
        )}
      </Rows>
      <Dialog open={way !== undefined} width={520} title={way?.title} onClose={close}>
        {way && <way.Form onClose={close} />}
      </Dialog>
    </Group>
  );
}

function addressHint(): string {
  if (isOnPc) return pcText('Web servers connect remotely; commands and OAuth sign-in run on this PC');
  return canCall('files.writePath')
    ? 'Web servers connect remotely; commands run on your PC, and a sign-in opens in its browser'
    : 'Add HTTP servers from the phone; local commands and OAuth sign-in run on the PC';
}

function catalogueTarget({ name, url, tokenHint }: CatalogueApp): TokenTarget {
  const connect = (token: string) =>
    addServers([{ name, entry: { url, headers: { Authorization: `Bearer ${token}` } } }]);
  return { name, hint: tokenHint, connect };
}

function CatalogRow({ app, onToken }: { app: CatalogueApp; onToken(): void }) {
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
