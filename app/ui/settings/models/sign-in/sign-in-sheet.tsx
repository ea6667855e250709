import { Button } from '../../../controls/button.tsx';
import { TextField } from '../../../controls/fields/text-field.tsx';
import { useBusyAction } from '../../../controls/hooks/use-busy-action.ts';
import { Dialog } from '../../../controls/layers/dialog.tsx';
import { DialogActions } from '../../../controls/layers/dialog-actions.tsx';
import { openOutside } from '../../../foundation/platform.ts';
import { findAccount } from '../accounts/account-actions.ts';
import { isSignedIn } from '../accounts/plans.ts';
import { finishSignIn, sendCode } from './send-code.ts';
import { signInSheet } from './sign-in-state.ts';
import './sign-in-sheet.css';
import { useEffect, useId, useState } from 'preact/hooks';

/** Where the person finishes a sign-in that the runtime could not open on this screen. */
export function SignInSheet() {
  const sheet = signInSheet.value;
  const account = sheet && findAccount(sheet.id);
  const cameThrough = account && isSignedIn(account) && !sheet.working;
  useEffect(() => (cameThrough ? finishSignIn(account.id) : undefined), [cameThrough]);
  return (
    <Dialog
      class="sign-in-sheet"
      open={sheet !== undefined}
      width={400}
      title={account ? `Sign in to ${account.label}` : 'Sign in'}
      onClose={() => (signInSheet.value = undefined)}
    >
      {sheet && (sheet.code ? <DeviceCode url={sheet.url} code={sheet.code} /> : <PastedCode {...sheet} />)}
    </Dialog>
  );
}

function DeviceCode({ url, code }: { url: string; code: string }) {
  function copyAndOpen(): void {
    navigator.clipboard?.writeText(code).catch(() => {});
    openOutside(url);
  }
  return (
    <>
      <p class="device-code">{code}</p>
      <small>Device sign-in off? Turn it on once in ChatGPT › Settings › Security.</small>
      <DialogActions>
        <Button large variant="primary" onClick={copyAndOpen}>
          Copy code and sign in
        </Button>
      </DialogActions>
    </>
  );
}

function PastedCode({ id, url, failed }: { id: string; url: string; failed?: boolean }) {
  const form = useId();
  const [code, setCode] = useState('');
  const [busy, run] = useBusyAction();

  async function submit(event: Event): Promise<void> {
    event.preventDefault();
    const wasTaken = await run(async () => {
      await sendCode(id, code.trim());
      return true;
    });
    if (wasTaken) setCode('');
  }

  return (
    <form id={form} class="stack" onSubmit={submit}>
      <Button large onClick={() => openOutside(url)}>
        Open sign-in
      </Button>
      <TextField
        label="Code from the page"
        placeholder="Code from the page"
        autocapitalize="off"
        spellcheck={false}
        value={code}
        onChange={setCode}
      />
      <DialogActions message={failed ? 'That code did not work – open sign-in again.' : ''}>
        <Button large variant="primary" type="submit" form={form} busy={busy} disabled={!code.trim()}>
          Done
        </Button>
      </DialogActions>
    </form>
  );
}
