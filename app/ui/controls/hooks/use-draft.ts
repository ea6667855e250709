import { useEffect, useLayoutEffect, useRef, useState } from 'preact/hooks';
import { asObject } from '../../../../common/json.ts';
import { readWidgetDraft, writeWidgetDraft } from '../../data/storage/widget-drafts.ts';

/** A value that outlives the page. `read` makes it from the stored draft, which may be missing or anything at all. */
export function useDraftState<Value>(
  key: string,
  read: (draft: unknown) => Value,
  noteTyped?: (typed: boolean) => void,
) {
  const [value, setValue] = useState(() => read(readWidgetDraft(key)));
  const latest = useRef({ key, value });
  // A message that was streaming may end under another id, and its to-do comes later: the draft moves along.
  useLayoutEffect(() => {
    const before = latest.current.key;
    if (before === key) return;
    latest.current.key = key;
    if (readWidgetDraft(before) !== undefined) {
      writeWidgetDraft(key, latest.current.value);
      writeWidgetDraft(before, undefined);
    } else if (readWidgetDraft(key) !== undefined) change(() => read(readWidgetDraft(key)));
  }, [key]);

  const isTyped = () => JSON.stringify(latest.current.value) !== JSON.stringify(read(undefined));
  useEffect(() => {
    if (isTyped()) noteTyped?.(true);
  }, []);

  function change(next: (value: Value) => Value): void {
    latest.current.value = next(latest.current.value);
    writeWidgetDraft(latest.current.key, latest.current.value);
    setValue(latest.current.value);
    noteTyped?.(isTyped());
  }
  return [value, change] as const;
}

/**
 * What a dialog or a form asks the person to write, in place of the `saved` text. It waits there until it is sent or given up,
 * whatever closes the view. Nothing secret: it lies in the browser's storage.
 */
export function useDraftText(key: string, saved = '') {
  const [{ text }, change] = useDraftState(key, (draft) => ({ text: textOver(saved, draft), over: saved }));
  return {
    text,
    /** For the field. By its mark, a dialog knows that it may close over the words. */
    field: { value: text, onChange: (typed: string) => change((old) => ({ ...old, text: typed })), 'data-draft': true },
    end: () => writeWidgetDraft(key, undefined),
  };
}

/** Where the saved text has changed since, it stands above what was written over the former one. */
export function textOver(saved: string, draft: unknown): string {
  const { text, over } = asObject(draft);
  if (typeof text !== 'string' || text === over) return saved;
  return over === saved || text === saved ? text : `${saved}\n${text}`;
}
