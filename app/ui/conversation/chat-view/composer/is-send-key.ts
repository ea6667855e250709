type Key = Pick<KeyboardEvent, 'key' | 'shiftKey' | 'ctrlKey' | 'metaKey' | 'isComposing'>;

/** Enter alone where Enter sends, else Enter with Ctrl or Cmd. Every other Enter breaks the line. */
export function isSendKey({ key, shiftKey, ctrlKey, metaKey, isComposing }: Key, enterSends: boolean): boolean {
  return key === 'Enter' && !isComposing && !shiftKey && (ctrlKey || metaKey) !== enterSends;
}
