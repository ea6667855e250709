import './add-secrets-band.css';
import { useState } from 'preact/hooks';
import { errorText } from '../../../common/errors.ts';
import { type ImportSummary, maxImportChars } from '../../../common/records/secret.ts';
import { guessSecretKind } from '../../../common/secrets/guess-secret-kind.ts';
import { countOf } from '../../../common/text/cut-text.ts';
import { presentTexts } from '../../../common/text/present-texts.ts';
import { Button } from '../controls/button.tsx';
import { classes } from '../controls/classes.ts';
import { writeClipboard } from '../controls/clipboard.ts';
import { useBusyAction } from '../controls/hooks/use-busy-action.ts';
import { useFileDrop } from '../controls/hooks/use-file-drop.ts';
import type { MenuSection } from '../controls/menus/menu-sections.ts';
import { useContextMenu } from '../controls/menus/use-context-menu.ts';
import { pickFiles } from '../controls/pick-files.ts';
import { coarsePointer } from '../foundation/layout.ts';
import { rpc } from '../foundation/link/rpc.ts';
import { canCall } from '../foundation/link/session.ts';
import type { FormTarget } from './form/form-state.ts';
import { SecretForm } from './form/secret-form.tsx';
import { readyRows } from './rows/row-rules.ts';
import { SecretRows } from './rows/secret-rows.tsx';
import { useSecretRows } from './rows/use-secret-rows.ts';
import { type FootLine, SecretBandFoot } from './secret-band-foot.tsx';

const exportPlaces = {
  'Chrome, Brave, Opera, Vivaldi': 'chrome://password-manager/settings › Export passwords',
  Edge: 'edge://wallet/passwords › Settings › Export passwords',
  Firefox: 'about:logins › ⋯ › Export passwords',
  Safari: 'File › Export › Passwords',
  'Password managers':
    'Bitwarden, 1Password, KeePass, LastPass, Dashlane, Proton Pass, NordPass: export as CSV (Bitwarden also JSON)',
};

/** Files that the person may still need. */
const keptFormats = ['.env file', 'JSON file', 'a password export'];

interface AddSecretsBandProps {
  /** The form takes the band's place; without a target it is for a new entry. */
  form?: { key: string; target?: FormTarget };
  onForm(open: boolean): void;
  onSaved(): void;
}

function idleText(mayImport: boolean): string {
  if (!mayImport) return 'Paste a .env into Name to split it.';
  return coarsePointer.value
    ? 'Paste a .env into Name to split it, or choose a .env, a JSON or a password export. Press and hold: where each browser exports.'
    : 'Paste a .env into Name to split it, or drop a .env, a JSON or a password export here. Right-click: where each browser exports.';
}

export function AddSecretsBand({ form, onForm, onSaved }: AddSecretsBandProps) {
  const { rows, setRows, storeEach } = useSecretRows();
  const [line, setLine] = useState<FootLine>();
  const [busy, run] = useBusyAction();
  const { ready, reason } = readyRows(rows, true);
  const mayImport = canCall('secrets.import');
  const menu = useContextMenu(() => exportPlacesMenu(setLine));
  const drop = useFileDrop(takeFiles);

  async function add(): Promise<void> {
    if (reason) return setLine({ text: reason, tone: 'error' });
    const { stored, failure } = await storeEach(ready, ({ name, value }) =>
      rpc.call('secrets.save', { label: name.trim(), kind: guessSecretKind(name), value, description: '' }),
    );
    if (stored > 0) onSaved();
    if (failure) setLine({ text: `${stored} added · ${failure}`, tone: 'error' });
    else setLine({ text: `${countOf(stored, 'secret')} added – agents use each by its handle`, tone: 'ok' });
  }

  async function takeFiles(files: File[]): Promise<void> {
    if (files.length === 0) return;
    await run(async () => {
      setLine({ text: 'Importing…' });
      setLine(await importFiles(files));
      onSaved();
    });
  }

  function onDone(): void {
    onForm(false);
    onSaved();
  }

  if (form)
    return (
      <div class="add-secrets">
        <SecretForm key={form.key} target={form.target} onDone={onDone} onCancel={() => onForm(false)} />
      </div>
    );
  return (
    <section
      class={classes('add-secrets stack', drop.over && 'drop-target')}
      aria-label="Add secrets"
      {...(mayImport && { ...menu, ...drop.handlers })}
    >
      <SecretRows rows={rows} onChange={setRows} onEnter={() => run(add)} />
      <SecretBandFoot line={line ?? { text: idleText(mayImport) }}>
        <Button variant="primary" disabled={busy || ready.length === 0} onClick={() => run(add)}>
          Add
        </Button>
        <Button onClick={() => onForm(true)}>Login, card or fields…</Button>
        {mayImport && (
          <Button disabled={busy} onClick={async () => takeFiles(await pickFiles({ multiple: true }))}>
            Choose file…
          </Button>
        )}
      </SecretBandFoot>
    </section>
  );
}

/** A page may not open a browser's own addresses, so they are copied. */
function exportPlacesMenu(say: (line: FootLine) => void): MenuSection[] {
  async function copy(address: string): Promise<void> {
    try {
      await writeClipboard(address);
      say({ text: `Copied ${address} – open it in that browser`, tone: 'ok' });
    } catch (error) {
      say({ text: errorText(error), tone: 'error' });
    }
  }
  const items = Object.entries(exportPlaces).map(([label, description]) => {
    const address = /^[a-z]+:\S+/.exec(description)?.[0];
    return { label, description, hint: address && 'Copy', onSelect: () => address && copy(address) };
  });
  return [{ title: 'Where to export passwords', items }];
}

function importSummary(summary: ImportSummary): string {
  const { format, added, cards, keys, differing, unchanged, skipped, failed, reviewer } = summary;
  const counts = [
    added && `${countOf(added, 'login')} added`,
    cards && `${countOf(cards, 'card')} added`,
    keys && `${countOf(keys, 'secret')} added`,
    differing && `${differing} differ from stored ones`,
    unchanged && `${unchanged} already stored`,
    skipped && `${skipped} skipped`,
    failed && `${failed} not readable`,
  ].filter(Boolean);
  const allTaken = !failed && !skipped && !summary.shortened;
  return presentTexts([
    `${counts.join(' · ') || 'Nothing new'} (${format}).`,
    reviewer && `${reviewer} now names, describes and checks them.`,
    allTaken && !keptFormats.includes(format) && 'The export file can go now: it holds every password in plain text.',
  ]).join(' ');
}

async function importFiles(files: readonly File[]): Promise<FootLine> {
  const texts: string[] = [];
  let tone: FootLine['tone'] = 'ok';
  for (const file of files) {
    try {
      if (file.size > maxImportChars) throw new Error('The file is larger than 5 MB.');
      texts.push(importSummary(await rpc.call('secrets.import', { text: await file.text(), fileName: file.name })));
    } catch (error) {
      texts.push(`${file.name}: ${errorText(error)}`);
      tone = 'error';
    }
  }
  return { text: texts.join(' '), tone };
}
