import { useState } from 'preact/hooks';
import { maxAppName } from '../../../../../common/written-limits.ts';
import { Segmented } from '../../../controls/choices/segmented.tsx';
import { Field } from '../../../controls/fields/field.tsx';
import { TextField } from '../../../controls/fields/text-field.tsx';
import { DialogForm } from '../../../controls/layers/dialog-form.tsx';
import { canCall } from '../../../foundation/link/session.ts';
import { pcText } from '../../../foundation/pc-text.ts';
import { secretRow } from '../../../secrets/rows/row-rules.ts';
import { SecretRows } from '../../../secrets/rows/secret-rows.tsx';
import { SecretField } from '../../../secrets/secret-input.tsx';
import type { NewServer } from './add-servers.ts';
import { addServers } from './add-servers.ts';
import { isSecretValue } from './server-secrets.ts';
import { homeNetworkNote, isHomeNetwork, namedValues, nameForServer, splitCommand } from './typed-server.ts';

const kinds = [
  { value: 'url', label: 'Web address' },
  { value: 'command', label: pcText('Command on this PC') },
] as const;

const sampleCommand = 'npx -y @modelcontextprotocol/server-filesystem "C:/Docs"';

export function AddByAddressForm({ onClose }: { onClose(): void }) {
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
  const usual = isHomeNetwork(target)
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
