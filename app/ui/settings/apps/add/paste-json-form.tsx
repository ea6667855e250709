import './paste-json-form.css';
import { useState } from 'preact/hooks';
import { errorText } from '../../../../../common/errors.ts';
import { isPlainObject, type JsonObject, trimmed } from '../../../../../common/json.ts';
import { countOf } from '../../../../../common/text/cut-text.ts';
import { presentTexts } from '../../../../../common/text/present-texts.ts';
import { TextArea } from '../../../controls/fields/text-field.tsx';
import { DialogForm } from '../../../controls/layers/dialog-form.tsx';
import { canCall } from '../../../foundation/link/session.ts';
import { addServers, type NewServer } from './add-servers.ts';
import { holdsHandle, holdsOpenKey, openKeyNote, secretValuesOf } from './server-secrets.ts';
import { homeNetworkNote, isHomeNetwork, nameForServer } from './typed-server.ts';

// biome-ignore lint/suspicious/noTemplateCurlyInString: so a placeholder looks.
const fillInNote = 'fill in each ${…} first';

const sample = `{
  "mcpServers": {
    "files": {
      "command": "npx",
      "args": ["-y", "@modelcontextprotocol/server-filesystem", "C:/Docs"]
    }
  }
}`;

export function PasteJsonForm({ onClose }: { onClose(): void }) {
  const [text, setText] = useState('');
  const { servers, problem } = readPastedServers(text);
  const blocked = problem ?? block(servers);
  return (
    <DialogForm
      note={blocked ?? pasteSummary(servers)}
      tone={blocked && text.trim() ? 'error' : 'default'}
      confirmLabel="Add"
      disabled={blocked !== undefined}
      onConfirm={() => addServers(servers)}
      onClose={onClose}
    >
      <TextArea
        label={'The JSON with "mcpServers", or one server'}
        class="pasted-json"
        rows={10}
        autofocus
        spellcheck={false}
        placeholder={sample}
        value={text}
        onChange={setText}
      />
    </DialogForm>
  );
}

function block(servers: readonly NewServer[]): string | undefined {
  if (servers.some(({ entry }) => entry.command !== undefined) && !canCall('files.writePath'))
    return 'Pasted local commands can only be added on the PC; they execute host processes.';
  const hasSecrets = servers.some(({ entry }) => secretValuesOf(entry).length > 0 || holdsHandle(entry));
  return hasSecrets && !canCall('secrets.save') ? 'Saving pasted keys requires Settings › Secrets access' : undefined;
}

function pasteSummary(servers: readonly NewServer[]): string {
  const secrets = servers.flatMap(({ entry }) => secretValuesOf(entry)).length;
  return presentTexts([
    `Adds ${servers.map(({ name }) => name).join(', ')}`,
    secrets > 0 && `${countOf(secrets, 'key')} ${secrets === 1 ? 'goes' : 'go'} into Secrets`,
    servers.some(({ entry }) => holdsOpenKey(entry)) && openKeyNote,
    JSON.stringify(servers).includes('${') && fillInNote,
    servers.some(({ entry }) => isHomeNetwork(targetOf(entry))) && homeNetworkNote,
  ]).join(' · ');
}

/** The servers of a block as other programs keep it, or why there are none. */
export function readPastedServers(text: string): { servers: NewServer[]; problem?: string } {
  const failed = (problem: string) => ({ servers: [], problem });
  const pasted = text.replace(/^\ufeff/, '').trim();
  if (!pasted) return failed('Paste an mcpServers block from Claude Desktop, Claude Code or Cursor');
  let value: unknown;
  try {
    value = parseBlock(pasted);
  } catch (error) {
    return failed(`Not valid JSON: ${errorText(error)}`);
  }
  if (!isPlainObject(value)) return failed('This is JSON, but not an object of servers');
  const named = Object.entries(serversIn(value));
  const bad = named.find(([, entry]) => !isPlainObject(entry) || !targetOf(entry));
  if (bad) return failed(`"${bad[0]}" needs a "command" or a "url"`);
  if (named.length === 0) return failed('No server in it');
  return { servers: named.map(([name, entry]) => ({ name, entry: tidyEntry(entry as JsonObject) })) };
}

/** One named server is often copied out of its block, with the comma behind it. */
function parseBlock(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch (error) {
    if (text.startsWith('{')) throw error;
    return JSON.parse(`{${text.replace(/,$/, '')}}`);
  }
}

function serversIn(value: JsonObject): JsonObject {
  const { mcpServers, servers, args } = value;
  if (isPlainObject(mcpServers)) return mcpServers;
  if (isPlainObject(servers)) return servers;
  const target = targetOf(value);
  if (!target) return value;
  const words = Array.isArray(args) ? args.filter((arg) => typeof arg === 'string') : [];
  return { [nameForServer(target, words)]: value };
}

/** The address or the program. */
function targetOf({ url, serverUrl, command }: JsonObject): string {
  return trimmed(url) || trimmed(serverUrl) || trimmed(command);
}

function tidyEntry({ type, serverUrl, url, ...entry }: JsonObject): JsonObject {
  const address = trimmed(url) ? url : serverUrl;
  return address === undefined ? entry : { url: address, ...entry };
}
