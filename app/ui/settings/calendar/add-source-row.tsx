import type { ComponentChildren } from 'preact';
import { useState } from 'preact/hooks';
import { errorText } from '../../../../common/errors.ts';
import { Button } from '../../controls/button.tsx';
import { useBusyAction } from '../../controls/hooks/use-busy-action.ts';
import { SettingsRow } from '../../controls/layout/settings-row.tsx';
import { calendarSourceList } from '../../data/lists.ts';
import './add-source-row.css';

interface AddSourceRowProps {
  label: string;
  hint: string;
  ready: boolean;
  add(): Promise<unknown>;
  onAdded(): void;
  /** The inputs. */
  children: ComponentChildren;
}

/** Adds a calendar; why that failed stands in the hint's place. */
export function AddSourceRow({ label, hint, ready, add, onAdded, children }: AddSourceRowProps) {
  const [failure, setFailure] = useState<string>();
  const [busy, run] = useBusyAction();

  async function submit(event: Event): Promise<void> {
    event.preventDefault();
    if (!ready) return;
    setFailure(undefined);
    await run(async () => {
      try {
        await add();
      } catch (error) {
        return setFailure(errorText(error));
      }
      onAdded();
      await calendarSourceList.reload();
    });
  }

  const problem = failure && (
    <span class="toned tone-error" role="alert">
      {failure}
    </span>
  );
  return (
    <SettingsRow stack label={label} hint={problem || hint}>
      <form onSubmit={submit}>
        <fieldset class="add-source" disabled={busy}>
          {children}
          <Button large type="submit" busy={busy} disabled={!ready}>
            {busy ? 'Adding…' : 'Add'}
          </Button>
        </fieldset>
      </form>
    </SettingsRow>
  );
}
