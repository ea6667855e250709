import type { FunctionComponent } from 'preact';
import { useState } from 'preact/hooks';
import { type CatalogueApp, findCatalogApps } from '../../../../../common/connectors/app-catalogue.ts';
import { mailServiceNames } from '../../../../../common/connectors/mail-services.ts';
import { errorText } from '../../../../../common/errors.ts';
import { githubSecretId } from '../../../../../common/methods/github.ts';
import { listText } from '../../../../../common/text/present-texts.ts';
import { tryParseUrl } from '../../../../../common/web-hosts.ts';
import { maxAppName } from '../../../../../common/written-limits.ts';
import { Button } from '../../../controls/button.tsx';
import { Segmented } from '../../../controls/choices/segmented.tsx';
import { Field } from '../../../controls/fields/field.tsx';
import { SearchField } from '../../../controls/fields/search-field.tsx';
import { TextField } from '../../../controls/fields/text-field.tsx';
import { useBusyAction } from '../../../controls/hooks/use-busy-action.ts';
import { Dialog } from '../../../controls/layers/dialog.tsx';
import { DialogForm } from '../../../controls/layers/dialog-form.tsx';
import { Group } from '../../../controls/layout/group.tsx';
import { Rows } from '../../../controls/layout/rows.tsx';
import { SettingsRow } from '../../../controls/layout/settings-row.tsx';
import { sectionOf } from '../../../controls/menus/menu-sections.ts';
import { runOrNotify, showToast } from '../../../controls/notices/toasts.ts';
import { appList } from '../../../data/lists.ts';
import { canCall } from '../../../foundation/link/session.ts';
import { pcText } from '../../../foundation/pc-text.ts';
import { isOnPc } from '../../../foundation/platform.ts';
import { secretRow } from '../../../secrets/rows/row-rules.ts';
import { SecretRows } from '../../../secrets/rows/secret-rows.tsx';
import { SecretField } from '../../../secrets/secret-input.tsx';
import { askManager } from '../../../tasks/ask-manager.ts';
import { readGitHub, startGitHubSignIn } from '../github/github-sign-in.ts';
import { ServerInputs } from '../mail-servers-dialog.tsx';
import { NewMailField } from '../new-mail-dialog.tsx';
import type { TokenTarget } from '../token-dialog.tsx';
import { addServers, type NewServer } from './add-servers.ts';
import { addMailbox, type MailboxFields, mailEntry } from './mailbox.ts';
import { PasteJsonForm } from './paste-json-form.tsx';
import { holdsOpenKey, isSecretValue, openKeyNote } from './server-secrets.ts';
import { homeNetworkNote, isHomeNetwork, namedValues, nameForServer, splitCommand } from './typed-server.ts';

const blank: MailboxFields = {
  address: '',
  password: '',
  imapHost: '',
  imapPort: '',
  smtpHost: '',
  smtpPort: '',
  agent: '',
};

const wantAppPassword = mailServiceNames(({ wantsAppPassword }) => wantsAppPassword);

const kinds = [
  { value: 'url', label: 'Web address' },
  { value: 'command', label: pcText('Command on this PC') },
] as const;

const sampleCommand = 'npx -y @modelcontextprotocol/server-filesystem "C:/Docs"';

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

function AddByAddressForm({ onClose }: { onClose(): void }) {
  const [kind, setKind] = useState<'url' | 'command'>('url');
  const [target, setTarget] = useState('');
  const [name, setName] = useState('');
  const [token, setToken] = useState('');
  const [rows, setRows] = useState(() => [secretRow()]);
  const web = kind === 'url';
  const runsPrograms = canCall('files.writePath');
  const { values, problem } = namedValues(web ? 'headers' : 'env', rows);
  const hasSecrets =
    (web && token.trim() !== '') ||
    Object.entries(values).some(([key, value]) => isSecretValue(key, value) || value.includes('secret://'));

  function block(): string | undefined {
    if (!web && !runsPrograms) return 'Local command servers can only be added on the PC; they execute host processes.';
    if (!target.trim())
      return web ? 'Enter the MCP address the server names for AI tools' : 'Enter the command that starts the server';
    if (web && !/^https?:\/\/\S+$/i.test(target.trim()))
      return 'Enter an address that starts with https:// (or http:// on your network)';
    if (problem) return problem;
    return hasSecrets && !canCall('secrets.save')
      ? 'Saving secret values requires Settings › Secrets access'
      : undefined;
  }

  function server(): NewServer {
    if (web) {
      const headers = token.trim() ? { ...values, Authorization: `Bearer ${token.trim()}` } : values;
      const url = target.trim();
      return { name: name.trim() || nameForServer(url), entry: { url, ...given('headers', headers) } };
    }
    const { command, args } = splitCommand(target);
    return { name: name.trim() || nameForServer(command, args), entry: { command, args, ...given('env', values) } };
  }

  const blocked = block();
  const usual = holdsOpenKey(server().entry)
    ? openKeyNote
    : isHomeNetwork(target)
      ? homeNetworkNote
      : 'Keys and tokens go into Secrets; other values stay in the file';
  return (
    <DialogForm
      note={blocked ?? usual}
      confirmLabel="Connect"
      disabled={blocked !== undefined}
      onConfirm={() => addServers([server()])}
      onClose={onClose}
    >
      {runsPrograms && (
        <Field label="How it runs">
          {() => <Segmented label="How it runs" options={kinds} value={kind} onChange={(chosen) => setKind(chosen)} />}
        </Field>
      )}
      <TextField
        label={web ? 'Address' : 'Command'}
        placeholder={web ? 'https://…' : sampleCommand}
        autofocus
        spellcheck={false}
        value={target}
        onChange={setTarget}
      />
      <TextField label="Name (optional)" maxChars={maxAppName} value={name} onChange={setName} />
      {web && <SecretField label="Token (optional)" value={token} onChange={setToken} />}
      <Field label={web ? 'Headers (optional)' : 'Environment variables (optional)'}>
        {() => <SecretRows rows={rows} onChange={setRows} masked={(row) => isSecretValue(row.name, row.value)} />}
      </Field>
    </DialogForm>
  );
}

function given(field: string, values: Record<string, string>) {
  return Object.keys(values).length > 0 ? { [field]: values } : {};
}

function AddMailForm({ onClose }: { onClose(): void }) {
  const [fields, setFields] = useState(blank);
  const problem = problemOf(fields);
  const field = (key: keyof MailboxFields) => ({
    value: fields[key],
    onChange: (text: string) => setFields({ ...fields, [key]: text }),
  });
  return (
    <DialogForm
      note={problem}
      confirmLabel="Connect"
      disabled={problem !== ''}
      onConfirm={() => addMailbox(mailEntry(fields), fields.password)}
      onClose={onClose}
    >
      <TextField label="Email address" type="email" autofocus placeholder="anna@example.com" {...field('address')} />
      <SecretField label={`Password (${listText(wantAppPassword)} need an app password)`} {...field('password')} />
      <NewMailField value={fields.agent} onChange={(agent) => setFields({ ...fields, agent })} />
      <ServerInputs fields={fields} onChange={(servers) => setFields({ ...fields, ...servers })} />
    </DialogForm>
  );
}

function problemOf(fields: MailboxFields): string {
  try {
    mailEntry(fields);
    return '';
  } catch (error) {
    return errorText(error);
  }
}
