import './column-resize.css';
import { useEffect, useRef } from 'preact/hooks';
import { clamp } from '../../../../common/clamp.ts';
import { classes } from '../../controls/classes.ts';
import { runOrNotify } from '../../controls/notices/toasts.ts';

interface ColumnResizeProps {
  label: string;
  class?: string;
  width: number;
  min: number;
  max: number;
  defaultWidth: number;
  /** 1 when the pane lies left of the handle, −1 when right of it. */
  direction?: 1 | -1;
  /** The width while it is dragged; nothing at the end. */
  onLive(width: number | undefined): void;
  onSave(width: number): Promise<unknown>;
}

const markResizing = (on: boolean) => document.documentElement.classList.toggle('column-resizing', on);

/** The handle at the edge of the pane that it stands in. */
export function ColumnResize(props: ColumnResizeProps) {
  const { label, class: extra, width, min, max, defaultWidth, direction = 1, onLive, onSave } = props;
  const drag = useRef<{ x: number; width: number } | undefined>(undefined);
  useEffect(() => () => void markResizing(false), []);

  const fit = (wanted: number) => Math.round(clamp(wanted, min, max));
  const save = (wanted: number) => fit(wanted) !== width && runOrNotify(() => onSave(fit(wanted)), 'Could not save');
  const widthAt = (x: number) => drag.current && fit(drag.current.width + (x - drag.current.x) * direction);

  function start(event: PointerEvent & { currentTarget: HTMLElement }): void {
    if (event.button !== 0) return;
    event.currentTarget.setPointerCapture(event.pointerId);
    drag.current = { x: event.clientX, width: event.currentTarget.parentElement?.offsetWidth ?? width };
    markResizing(true);
  }

  function stop(): void {
    drag.current = undefined;
    markResizing(false);
    onLive(undefined);
  }

  function release({ clientX }: PointerEvent): void {
    const released = widthAt(clientX);
    if (released !== undefined) void runOrNotify(() => onSave(released), 'Could not save');
    stop();
  }

  function onKeyDown(event: KeyboardEvent): void {
    if (event.key === 'Escape') stop();
    const step = (event.shiftKey ? 32 : 8) * direction;
    const wanted = { ArrowLeft: width - step, ArrowRight: width + step, Home: min, End: max }[event.key];
    if (wanted === undefined) return;
    event.preventDefault();
    void save(wanted);
  }

  return (
    // biome-ignore lint/a11y/useSemanticElements: a rule cannot be focused and moved.
    <div
      class={classes('column-resize', extra)}
      role="separator"
      tabIndex={0}
      aria-label={label}
      aria-orientation="vertical"
      aria-valuemin={min}
      aria-valuemax={max}
      aria-valuenow={width}
      onPointerDown={start}
      onPointerMove={({ clientX }) => drag.current && onLive(widthAt(clientX))}
      onPointerUp={release}
      onPointerCancel={stop}
      onLostPointerCapture={stop}
      onDblClick={() => save(defaultWidth)}
      onKeyDown={onKeyDown}
    />
  );
}
