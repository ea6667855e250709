import type { RelayState } from '../../../../../common/devices/relay-state.ts';
import { Button } from '../../../controls/button.tsx';
import { CopyBox } from '../../../controls/copy-box.tsx';
import { Dialog } from '../../../controls/layers/dialog.tsx';
import { DialogActions } from '../../../controls/layers/dialog-actions.tsx';
import { pcText } from '../../../foundation/pc-text.ts';

interface DialogProps {
  open: boolean;
  /** The meeting server that lies beside the PC's app. */
  meet: RelayState['meet'];
  onClose(): void;
}

export function OwnServerDialog({ open, meet, onClose }: DialogProps) {
  return (
    <Dialog open={open} title="Your own meeting server" width={520} onClose={onClose}>
      <div class="stack">
        <p>
          The meeting server only passes addresses between your devices, and their encrypted traffic when no direct path
          works. Run it yourself and nothing of it goes through ours.
        </p>
        <h3>On a PC or server you run</h3>
        {meet ? (
          <>
            <p>{pcText('The server ships with Tamsel. This line starts it on this PC, on port 8787:')}</p>
            <CopyBox text={meetCommand(meet)} />
          </>
        ) : (
          <p>
            Install Tamsel on that machine; the server ships with it as <code>meet</code>.
          </p>
        )}
        <h3>Then</h3>
        <p>
          On your own network, enter <code>ws://</code> and the PC’s address with port 8787 as the meeting server on
          every device. Over the internet, put a TLS proxy such as Caddy in front of it and enter its{' '}
          <code>wss://</code> address. A phone keeps the server it was paired over: pair it again after the change.
        </p>
      </div>
      <DialogActions>
        <Button large variant="primary" autofocus onClick={onClose}>
          Done
        </Button>
      </DialogActions>
    </Dialog>
  );
}

/** The line for a terminal of the PC on which the meeting server lies. */
function meetCommand({ program, file }: NonNullable<RelayState['meet']>): string {
  if (program.includes('\\')) return `$env:RELAY_PORT='8787'; & "${program}" "${file}"`;
  const quoted = (path: string) => `'${path.replaceAll("'", "'\\''")}'`;
  return `RELAY_PORT=8787 ${quoted(program)} ${quoted(file)}`;
}
