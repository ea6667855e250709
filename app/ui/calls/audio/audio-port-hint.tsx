import './audio-port-hint.css';
import { Button } from '../../controls/button.tsx';
import { CopyBox } from '../../controls/copy-box.tsx';
import { useLoad } from '../../controls/hooks/use-load.ts';
import { Popover } from '../../controls/layers/popover.tsx';
import { rpc } from '../../foundation/link/rpc.ts';
import { pcText } from '../../foundation/pc-text.ts';
import { goTo } from '../../foundation/routes/router.ts';
import { callErrorText } from '../state/call-errors.ts';

const sample =
  'ffmpeg -i in.wav -f s16le -ar 24000 -ac 1 - | ot call pipe --chat <chat> | ffplay -f s16le -ar 24000 -ac 1 -';

interface AudioPortHintProps {
  open: boolean;
  anchor: HTMLElement | null;
  onClose(): void;
}

/** How another program on the PC joins a call's sound. */
export function AudioPortHint({ open, anchor, onClose }: AudioPortHintProps) {
  const title = 'Connect another app';
  return (
    <Popover open={open} anchor={anchor} onClose={onClose} label={title} placement="top-start" width={320}>
      <div class="audio-port-hint">
        <b>{title}</b>
        <PortState onClose={onClose} />
      </div>
    </Popover>
  );
}

function PortState({ onClose }: Pick<AudioPortHintProps, 'onClose'>) {
  const { data, loading } = useLoad(async () => {
    try {
      const { on, url } = await rpc.call('calls.audioPort', {});
      return { url: on ? url : undefined };
    } catch (error) {
      return { note: callErrorText(error) };
    }
  }, []);
  if (loading || !data) return <small>Loading…</small>;
  if (data.url)
    return (
      <>
        <p>{pcText('Another app on this PC can talk in this call over the Audio Port:')}</p>
        <CopyBox text={data.url} />
        <CopyBox text={sample} />
      </>
    );
  if (data.note) return <p role="status">{data.note}</p>;

  function openSettings(): void {
    onClose();
    goTo.settings('calls');
  }
  return (
    <>
      <p>
        Pick a virtual cable (for example VB-Audio's "CABLE Input") as the speaker above, or turn on the Audio Port for
        apps that speak PCM.
      </p>
      <Button onClick={openSettings}>Settings → Calls</Button>
    </>
  );
}
