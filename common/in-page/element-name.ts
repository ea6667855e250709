/** What a person reads of an element, or hears. */
export function elementName(element: Element): string {
  const attribute = (name: string) => element.getAttribute(name) ?? '';
  const said = attribute('aria-label');
  if (said.trim()) return said;
  const root = element.getRootNode() as Document | ShadowRoot;
  const labelled = attribute('aria-labelledby')
    .split(/\s+/)
    .filter(Boolean)
    .map((id) => root.getElementById?.(id)?.textContent ?? '')
    .join(' ');
  if (labelled.trim()) return labelled;
  if (element instanceof HTMLInputElement) {
    if (['submit', 'button', 'reset'].includes(element.type)) return element.value || element.title;
    if (element.type === 'image') return element.alt || element.value || element.title;
  }
  // To ask for the labels of each button in a long page takes seconds: the browser looks through all of it every time.
  const mayHaveLabel = element.id !== '' || element.closest('label') !== null;
  const labels = mayHaveLabel ? (element as HTMLInputElement).labels : undefined;
  if (labels?.length) return [...labels].map((label) => label.textContent).join(' ');
  if (element instanceof HTMLImageElement) return element.alt || element.title;
  const isEditable = element instanceof HTMLElement && element.isContentEditable;
  if (element.matches('input, textarea, select') || isEditable) {
    return attribute('placeholder') || attribute('data-placeholder') || attribute('title');
  }
  if (element.textContent?.trim()) return element.textContent;
  const inner = element.querySelector('[aria-label], img[alt], svg title');
  return inner?.getAttribute('aria-label') || inner?.getAttribute('alt') || inner?.textContent || attribute('title');
}
