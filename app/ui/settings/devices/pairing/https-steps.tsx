import { phoneOverHttp } from '../../../../../common/devices/phone-over-http.ts';
import { Button } from '../../../controls/button.tsx';
import { CopyBox } from '../../../controls/copy-box.tsx';
import { useBusyAction } from '../../../controls/hooks/use-busy-action.ts';
import { Fold } from '../../../controls/layout/fold.tsx';
import { pcText } from '../../../foundation/pc-text.ts';

interface HttpsStepsProps {
  /** Where the PC answers now. */
  port: string;
  /** Looks whether the PC has an HTTPS address by now. */
  onDone?(): Promise<unknown>;
}

/** What a phone lacks at an address without HTTPS, and how its person gets the rest. */
export function HttpsSteps({ port, onDone }: HttpsStepsProps) {
  const [busy, run] = useBusyAction();
  return (
    <div class="https-steps stack">
      <small>{phoneOverHttp}</small>
      <Fold label="Get an HTTPS address">
        <ol>
          <li>
            {pcText(
              'Install Tailscale (tailscale.com) on this PC and on the phone. Sign in with the same account on both.',
            )}
          </li>
          <li>
            {pcText(
              'On this PC, open a terminal and enter this. If it answers with a link, open that and allow HTTPS.',
            )}
            <CopyBox text={`tailscale serve --bg ${port}`} label="Copy the command" />
          </li>
          <li>
            {pcText(
              'Open Settings › Devices on this PC. Its QR codes now lead to the HTTPS address: scan one with the phone.',
            )}
          </li>
        </ol>
        {onDone && (
          <Button busy={busy} onClick={() => run(onDone)}>
            Show the new code
          </Button>
        )}
      </Fold>
    </div>
  );
}
