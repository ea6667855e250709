/** Some pages keep a text that is being written in a frame of their own. */
export function editorIn(element: Element | null): HTMLElement | undefined {
  const inner = element instanceof HTMLIFrameElement ? element.contentDocument : null;
  const isEditor = inner?.designMode === 'on' || inner?.body?.isContentEditable === true;
  return isEditor ? inner.body : undefined;
}
