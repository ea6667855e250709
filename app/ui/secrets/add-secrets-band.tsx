import { useState } from 'preact/hooks';
import { guessSecretKind } from '../../../common/secrets/guess-secret-kind.ts';
import { countOf } from '../../../common/text/cut-text.ts';
import { Button } from '../controls/button.tsx';
import { classes } from '../controls/classes.ts';
import { useBusyAction } from '../controls/hooks/use-busy-action.ts';
import { useFileDrop } from '../controls/hooks/use-file-drop.ts';
import { useContextMenu } from '../controls/menus/use-context-menu.ts';
import { pickFiles } from '../controls/pick-files.ts';
import { coarsePointer } from '../foundation/layout.ts';
import { rpc } from '../foundation/link/rpc.ts';
import { canCall } from '../foundation/link/session.ts';
import { exportPlacesMenu } from './export-places.ts';
import type { FormTarget } from './form/form-state.ts';
import { SecretForm } from './form/secret-form.tsx';
import { importFiles } from './import-secrets.ts';
import { readyRows } from './rows/row-rules.ts';
import { SecretRows } from './rows/secret-rows.tsx';
import { useSecretRows } from './rows/use-secret-rows.ts';
import type { FootLine } from './secret-band-foot.tsx';
import { SecretBandFoot } from './secret-band-foot.tsx';
import './add-secrets-band.css';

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
