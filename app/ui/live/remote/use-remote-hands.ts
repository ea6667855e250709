import type { HTMLAttributes } from 'preact';
import { useLayoutEffect, useMemo } from 'preact/hooks';
import { OstrelError } from '../../../../common/errors.ts';
import { useLatest } from '../../controls/hooks/use-latest.ts';
import { editableFields, listen } from '../../controls/listen.ts';
import { MouseHand } from './mouse-hand.ts';
import { PadHand } from './pad-hand.ts';
import type { RemoteFrameViewProps } from './remote-frame-view.tsx';
import { keyInput, textInputs } from './remote-input.ts';
import type { ShownPicture } from './shown-picture.ts';
import { TapHand } from './tap-hand.ts';

/** Where somebody may be in the middle of a word, which must not end up in a web page. */
const typedInto = `${editableFields}, iframe, [role="application"]`;

const mostPieces = 100;
declare const EditContext: (new () => TextContext) | undefined;

/** What makes the picture's surface one that the person's mouse, keys and fingers can use. */
export function useRemoteHands(picture: ShownPicture, props: RemoteFrameViewProps): HTMLAttributes<HTMLDivElement> {
  const { takeover, alt, zoom = 1, mode = 'touch', autoFocus = true } = props;
  const latest = useLatest(props);
  // What a hand holds when the browser is given back is forgotten: an input would take it over again.
  const mouse = useMemo(() => new MouseHand(picture), [picture, takeover]);
  const touch = useMemo(
    () => (mode === 'pad' ? new PadHand(picture) : new TapHand(picture)),
    [picture, takeover, mode],
  );
  useLayoutEffect(() => {
    // Others may have taken the browser over, from wherever they are.
    if (!takeover || !autoFocus || document.activeElement?.matches(typedInto)) return;
    picture.surface.current?.focus({ preventScroll: true });
  }, [takeover]);
  // On a touch screen it would bring up the keyboard, which has a field of its own.
  const composes = takeover && !props.keys;
  useLayoutEffect(() => {
    const surface = picture.surface.current;
    const type = (text: string) => textInputs(text).forEach(picture.send);
    return composes && surface ? hearComposedText(surface, type) : undefined;
  }, [composes, picture]);
  useLayoutEffect(() => (takeover ? listen(document, 'paste', onPaste, { capture: true }) : undefined), [takeover]);
  if (!takeover) return { onClick: props.onWatcherClick };

  /** A browser pastes where text is selected, whatever has the keyboard. */
  function onPaste(event: ClipboardEvent): void {
    if (!picture.surface.current?.contains(document.activeElement)) return;
    event.preventDefault();
    event.stopPropagation();
    const texts = textInputs(event.clipboardData?.getData('text/plain') ?? '');
    if (texts.length <= mostPieces) for (const text of texts) picture.send(text);
    else latest.current.onError(new OstrelError('bad_request', 'This text is too long to paste here.'));
  }

  function onKey(event: KeyboardEvent & { currentTarget: HTMLElement }, type: 'down' | 'up'): void {
    if (event.target !== event.currentTarget || event.defaultPrevented) return;
    const isWayOut = type === 'down' && event.key === 'Escape';
    const input = keyInput(event, type);
    if (isWayOut) event.currentTarget.blur();
    else if (input) picture.send(input);
    else return;
    event.preventDefault();
    event.stopPropagation();
  }

  const fingers = (event: TouchEvent) => [...event.touches].map((finger) => picture.pointOf(finger));

  function onLifted(event: TouchEvent): void {
    if (event.type === 'touchcancel') touch.cancel();
    else touch.end(fingers(event), event.timeStamp);
    // The browser would make a mouse out of it.
    if (event.cancelable) event.preventDefault();
    if (event.touches.length > 0) return;
    const scale = picture.snap();
    if (scale !== zoom) latest.current.onZoom?.(scale);
  }

  return {
    role: 'application',
    tabIndex: 0,
    'aria-label': `${alt}. You are using this browser: clicks and keys go to the page. Esc returns the keyboard to the app.`,
    onMouseDown(event) {
      event.currentTarget.focus({ preventScroll: true });
      mouse.down(event);
    },
    onMouseUp: (event) => mouse.up(event),
    onMouseMove: (event) => mouse.move(event),
    onMouseLeave: (event) => mouse.leave(event),
    onWheel: (event) => mouse.wheel(event),
    onContextMenu: (event) => event.preventDefault(),
    onDragStart: (event) => event.preventDefault(),
    onKeyDown: (event) => onKey(event, 'down'),
    onKeyUp: (event) => onKey(event, 'up'),
    onTouchStart: (event) => touch.start(fingers(event), event.timeStamp),
    onTouchMove(event) {
      event.preventDefault();
      touch.move(fingers(event));
    },
    onTouchEnd: onLifted,
    onTouchCancel: onLifted,
  };
}

/** Not every browser has it, nor do the types know it yet. */
interface TextContext extends EventTarget {
  readonly text: string;
  updateText(start: number, end: number, text: string): void;
  updateSelection(start: number, end: number): void;
  updateControlBounds(bounds: DOMRect): void;
  updateSelectionBounds(bounds: DOMRect): void;
}

/**
 * Lets the keyboard put together what one key alone does not give: an accent with its letter, or a word of an input
 * method. Without it, a picture is no place to write, and gets their keys one by one. Gives the function that ends it.
 */
function hearComposedText(surface: HTMLElement, type: (text: string) => void): () => void {
  if (typeof EditContext === 'undefined') return () => {};
  const context = new EditContext();
  let isComposing = false;
  const take = () => {
    const { text } = context;
    if (isComposing || !text) return;
    context.updateText(0, text.length, '');
    context.updateSelection(0, 0);
    type(text);
  };
  context.addEventListener('compositionstart', () => {
    isComposing = true;
    // The words to choose from stand there.
    const { left, bottom } = surface.getBoundingClientRect();
    context.updateControlBounds(surface.getBoundingClientRect());
    context.updateSelectionBounds(new DOMRect(left, bottom, 1, 1));
  });
  context.addEventListener('compositionend', () => {
    isComposing = false;
    take();
  });
  context.addEventListener('textupdate', take);
  const editable = surface as HTMLElement & { editContext: TextContext | null };
  editable.editContext = context;
  return () => void (editable.editContext = null);
}
