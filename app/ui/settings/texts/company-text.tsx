import type { TextEntry } from '../../../../common/records/text-entry.ts';
import { runOrNotify } from '../../controls/notices/toasts.ts';
import { rpc } from '../../foundation/link/rpc.ts';
import { canCall } from '../../foundation/link/session.ts';
import { standardSource } from '../../team/agent/prompt/standard-source.ts';
import { TextEditor } from '../../team/agent/prompt/text-editor.tsx';
import { canEditSettings } from '../settings-lock.ts';

interface CompanyTextProps {
  entry: TextEntry;
  rows: number;
  collapsed?: boolean;
  onSaved(): Promise<unknown>;
}

const backLabels: Record<string, string> = {
  how: 'Back to the Tamsel standard',
  'company-how': 'Remove our lines',
};

export function CompanyText({ entry, rows, collapsed, onSaved }: CompanyTextProps) {
  const { id, title, level, text } = entry;

  async function save(next: string | null, over?: string): Promise<boolean> {
    const call = { id, text: next, over };
    const saved = await runOrNotify(() => rpc.call('texts.setCompany', call), 'Could not save the text');
    // No event tells of a file edited by hand.
    await onSaved();
    return saved !== undefined;
  }

  return (
    <div class="stack">
      <small>{sourceLine(entry)}</small>
      <TextEditor
        id={`company:${id}`}
        text={text}
        editable={canEditSettings() && canCall('texts.setCompany')}
        collapsed={collapsed}
        rows={rows}
        label={title}
        editLabel="Edit for the whole team"
        saveLabel="Save for the whole team"
        backLabel={level === 'company' ? (backLabels[id] ?? 'Back to the standard') : undefined}
        onSave={save}
      />
    </div>
  );
}

function sourceLine(entry: TextEntry): string {
  if (entry.level !== 'standard') return "Your company's own version";
  if (!entry.standard) return 'None yet – every agent reads the Tamsel standard alone';
  return standardSource(entry) ?? 'Tamsel standard';
}
