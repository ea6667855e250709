/**
 * Runs in the page: the other hosts to which a form could hand what stands in the field. Each button may name one of its
 * own.
 */
export function formHosts(field: Element | null): string[] {
  const form = (field as HTMLInputElement | null)?.form;
  if (!form) return [];
  // A field of the form may be called as one of its functions is.
  const said = (element: Element, name: string) => Element.prototype.getAttribute.call(element, name);
  const root = form.getRootNode() as Document | ShadowRoot;
  const buttons = [...root.querySelectorAll<HTMLButtonElement>('[formaction]')].filter((one) => one.form === form);
  const addresses = [said(form, 'action'), ...buttons.map((one) => said(one, 'formaction'))];
  const hosts = addresses.flatMap((address) => {
    if (!address || !URL.canParse(address, document.baseURI)) return [];
    const { protocol, hostname } = new URL(address, document.baseURI);
    return /^https?:$/.test(protocol) && hostname !== location.hostname ? hostname : [];
  });
  return [...new Set(hosts)].sort();
}
