type Key = Pick<KeyboardEvent, 'key' | 'shiftKey' | 'ctrlKey' | 'metaKey'>;

/** Enter alone where Enter sends, else Enter with Ctrl or Cmd. Every other Enter breaks the line. */
export function isSendKey({ key, shiftKey, ctrlKey, metaKey }: Key, enterSends: boolean): boolean {
  return key === 'Enter' && !shiftKey && (ctrlKey || metaKey) !== enterSends;
}
