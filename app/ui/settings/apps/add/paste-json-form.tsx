import { useState } from 'preact/hooks';
import { countOf } from '../../../../../common/text/cut-text.ts';
import { presentTexts } from '../../../../../common/text/present-texts.ts';
import { TextArea } from '../../../controls/fields/text-field.tsx';
import { DialogForm } from '../../../controls/layers/dialog-form.tsx';
import { canCall } from '../../../foundation/link/session.ts';
import type { NewServer } from './add-servers.ts';
import { addServers } from './add-servers.ts';
import { readPastedServers, targetOf } from './pasted-servers.ts';
import { holdsHandle, secretValuesOf } from './server-secrets.ts';
import './paste-json-form.css';
import { homeNetworkNote, isHomeNetwork } from './typed-server.ts';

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
    JSON.stringify(servers).includes('${') && fillInNote,
    servers.some(({ entry }) => isHomeNetwork(targetOf(entry))) && homeNetworkNote,
  ]).join(' · ');
}
