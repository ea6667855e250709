import './dialog-slot.css';
import { signal } from '@preact/signals';
import type { ComponentChildren } from 'preact';
import { useLayoutEffect, useRef, useState } from 'preact/hooks';
import { listen } from '../listen.ts';
import type { Box } from './place-popover.ts';
import { showInTopLayer } from './top-layer.ts';

interface SlotProvider {
  place(): Box | undefined;
  render(): ComponentChildren;
}

const slotProvider = signal<SlotProvider | undefined>(undefined);

/** Keeps one floating control usable while a modal dialog is open. */
export function setDialogSlot(provider: SlotProvider): () => void {
  slotProvider.value = provider;
  return () => {
    if (slotProvider.peek() === provider) slotProvider.value = undefined;
  };
}

export function DialogSlot({ anywhere }: { anywhere?: boolean }) {
  const slot = useRef<HTMLDivElement>(null);
  const [box, setBox] = useState<Box | undefined>(undefined);
  const provider = slotProvider.value;

  useLayoutEffect(() => {
    const place = () => {
      const dialog = slot.current?.closest('dialog')?.getBoundingClientRect();
      const wanted = provider?.place();
      setBox(dialog && wanted && (anywhere || !overlap(wanted, dialog)) ? wanted : undefined);
    };
    place();
    return listen(window, 'resize', place);
  }, [provider, anywhere]);
  useLayoutEffect(() => (box && slot.current ? showInTopLayer(slot.current) : undefined), [box]);

  const style = box && {
    left: `${box.left}px`,
    top: `${box.top}px`,
    width: `${box.width}px`,
    height: `${box.height}px`,
  };
  return (
    <div ref={slot} class="dialog-slot" hidden={!box} style={style}>
      {box && provider?.render()}
    </div>
  );
}

function overlap(one: Box, other: Box): boolean {
  return one.left < other.right && one.right > other.left && one.top < other.bottom && one.bottom > other.top;
}
