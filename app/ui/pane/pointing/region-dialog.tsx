import { useRef, useState } from 'preact/hooks';
import { errorText } from '../../../../common/errors.ts';
import { Button } from '../../controls/button.tsx';
import { useBusyAction } from '../../controls/hooks/use-busy-action.ts';
import { Dialog } from '../../controls/layers/dialog.tsx';
import { DialogActions } from '../../controls/layers/dialog-actions.tsx';
import { currentChatId } from '../../data/chats/chat-store.ts';
import { uploadAttachment } from '../../data/files/upload-file.ts';
import { addToMessage } from './add-to-message.ts';
import { regionSource } from './mark-region.ts';
import { cutRegion, isLargeEnough, type Region, regionBetween } from './region.ts';
import './region-dialog.css';

export function RegionDialog() {
  const source = regionSource.value;
  return (
    <Dialog open={source !== null} onClose={() => (regionSource.value = null)} title="Mark a region" width={1040}>
      {source && <RegionForm key={source.src} {...source} />}
    </Dialog>
  );
}

function RegionForm({ src, name, address = '' }: NonNullable<typeof regionSource.value>) {
  const image = useRef<HTMLImageElement>(null);
  const start = useRef<{ x: number; y: number }>(undefined);
  const [region, setRegion] = useState<Region>();
  const [error, setError] = useState('');
  const [busy, run] = useBusyAction();

  function pointAt({ clientX, clientY }: PointerEvent): { x: number; y: number } {
    const { left, top, width, height } = image.current?.getBoundingClientRect() ?? new DOMRect(0, 0, 1, 1);
    return { x: (clientX - left) / width, y: (clientY - top) / height };
  }

  function onPointerDown(event: PointerEvent & { currentTarget: HTMLElement }): void {
    if (event.button !== 0) return;
    event.currentTarget.setPointerCapture(event.pointerId);
    start.current = pointAt(event);
    setRegion(undefined);
  }

  function end(kept: boolean): void {
    start.current = undefined;
    setRegion((drawn) => (kept && drawn && isLargeEnough(drawn) ? drawn : undefined));
  }

  async function add(): Promise<void> {
    const conversationId = currentChatId.peek();
    if (!conversationId || !image.current || !region) return;
    setError('');
    try {
      const file = await uploadAttachment(await cutRegion(image.current, region), name, { conversationId });
      regionSource.value = null;
      addToMessage(conversationId, address, [file]);
    } catch (failure) {
      setError(errorText(failure));
    }
  }

  const percent = (share: number) => `${100 * share}%`;
  return (
    <>
      <div
        class="region-picture"
        onPointerDown={onPointerDown}
        onPointerMove={(event) => start.current && setRegion(regionBetween(start.current, pointAt(event)))}
        onPointerUp={() => end(true)}
        onPointerCancel={() => end(false)}
      >
        <img ref={image} src={src} alt="What the region is marked on" draggable={false} />
        {region && (
          <div
            style={{
              left: percent(region.x),
              top: percent(region.y),
              width: percent(region.width),
              height: percent(region.height),
            }}
          />
        )}
      </div>
      <DialogActions message={error || 'Drag over the part you mean.'} tone={error ? 'error' : 'default'}>
        <Button large variant="primary" disabled={!region} busy={busy} onClick={() => run(add)}>
          Add to message
        </Button>
      </DialogActions>
    </>
  );
}
