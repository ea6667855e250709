import { Button } from '../../../controls/button.tsx';
import { Dialog } from '../../../controls/layers/dialog.tsx';
import { DialogActions } from '../../../controls/layers/dialog-actions.tsx';

/** The meeting server is a program of its own, which this build does not bring. */
export function OwnServerDialog({ open, onClose }: { open: boolean; onClose(): void }) {
  return (
    <Dialog open={open} title="Your own meeting server" width={520} onClose={onClose}>
      <div class="stack">
        <p>
          The meeting server only passes addresses between your devices, and their encrypted traffic when no direct path
          works. Run it yourself and nothing of it goes through ours.
        </p>
        <h3>On a PC or server you run</h3>
        <p>
          Install Tamsel on that machine; the server ships with it as <code>meet</code>.
        </p>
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
