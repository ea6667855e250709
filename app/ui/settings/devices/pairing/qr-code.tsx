import '../devices.css';
import type { PairCode } from '../../../../../common/records/pairing.ts';
import { Button } from '../../../controls/button.tsx';
import { CopyBox } from '../../../controls/copy-box.tsx';
import { useBusyAction } from '../../../controls/hooks/use-busy-action.ts';
import { Spinner } from '../../../controls/spinner.tsx';
import { settingsValue } from '../../../data/settings.ts';
import { rpc } from '../../../foundation/link/rpc.ts';
import { canCall } from '../../../foundation/link/session.ts';
import { pcText } from '../../../foundation/pc-text.ts';
import { HttpsSteps } from './https-steps.tsx';

interface QrCodeProps {
  label: string;
  /** Missing while it loads. */
  code: PairCode | undefined;
  /** Its link leads elsewhere now. */
  onOpened(): Promise<void>;
}

/** For a phone's camera. Where no phone reaches this PC's pages, it says what to do first. */
export function QrCode({ label, code, onOpened }: QrCodeProps) {
  if (code && !/^https?:/.test(code.url)) return <ClosedToPhones onOpened={onOpened} />;
  const isPlain = code?.url.startsWith('http:');
  return (
    <div class="qr-code">
      <span class="qr-box">
        {code ? (
          <img src={code.qrDataUrl} width={144} height={144} alt={`QR code of the ${label}`} />
        ) : (
          <Spinner size={20} />
        )}
      </span>
      {code && (
        <div class="stack">
          <small>Scan it with the device’s camera, or open this address in its browser:</small>
          <CopyBox text={code.url} label="Copy the address" />
          {isPlain && <HttpsSteps port={new URL(code.url).port} onDone={onOpened} />}
        </div>
      )}
    </div>
  );
}

function ClosedToPhones({ onOpened }: Pick<QrCodeProps, 'onOpened'>) {
  const [busy, run] = useBusyAction();
  if (settingsValue.value?.pwa.bind === 'lan')
    return (
      <p class="closed-to-phones">
        {pcText('This PC is in no network now. Connect it to the one that your phone uses.')}
      </p>
    );
  const open = () =>
    run(async () => {
      await rpc.call('pwa.enable', { enabled: true, bind: 'lan' });
      await onOpened();
    }, 'Could not open Tamsel to phones');
  return (
    <p class="closed-to-phones">
      <span>
        {pcText(
          'A phone cannot follow the QR code yet: Tamsel answers on this PC alone. Opened to your network, it still lets in only devices that you accept, but a browser’s connection is not encrypted there (settings.json pwa.bind).',
        )}
      </span>
      {canCall('pwa.enable') && (
        <Button variant="primary" busy={busy} onClick={open}>
          Open to my network
        </Button>
      )}
    </p>
  );
}
