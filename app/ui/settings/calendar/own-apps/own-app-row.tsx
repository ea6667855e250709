import type { ComponentChildren } from 'preact';
import { useState } from 'preact/hooks';
import { Button } from '../../../controls/button.tsx';
import { Dialog } from '../../../controls/layers/dialog.tsx';
import { SettingsRow } from '../../../controls/layout/settings-row.tsx';

interface OwnAppRowProps {
  label: string;
  /** What it takes to set the app up. */
  needs: string;
  inUse: boolean;
  /** The dialog's form. */
  children(onClose: () => void): ComponentChildren;
}

export function OwnAppRow({ label, needs, inUse, children }: OwnAppRowProps) {
  const [open, setOpen] = useState(false);
  const close = () => setOpen(false);
  return (
    <SettingsRow label={label} hint={inUse ? 'In use for new connections' : needs}>
      <Button aria-haspopup="dialog" aria-label={`Set up: ${label}`} onClick={() => setOpen(true)}>
        Set up
      </Button>
      <Dialog open={open} width={520} title={label} onClose={close}>
        {open && children(close)}
      </Dialog>
    </SettingsRow>
  );
}
