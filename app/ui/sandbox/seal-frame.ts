// A browser that does not know the frame's list of allowed connections leaves WebRTC open. So it is taken away here,
// together with the ways to a fresh window that would have it again. The app can replace any built-in later, so those
// needed then are kept now.
const { apply } = Reflect;

export function sealFrame(): void {
  for (const name of Object.getOwnPropertyNames(window)) {
    if (/^(?:webkit)?RTC|^XSLTProcessor$/.test(name)) Reflect.deleteProperty(window, name);
  }
  removeNestedFrames();
  keepBlobsFromOpening();
  refuseScriptAddresses();
}

/** A frame's document loads in a later task, so it is gone before its scripts run. */
function removeNestedFrames(): void {
  const { attachShadow, remove, querySelector: findInElement } = Element.prototype;
  const findInDocument = Document.prototype.querySelector;
  const findInShadow = DocumentFragment.prototype.querySelector;
  const { observe } = MutationObserver.prototype;
  const Observer = MutationObserver;
  const frames = ['iframe, frame, object, embed, fencedframe'];
  const changes = { __proto__: null, childList: true, subtree: true };

  function watch(root: Node, find: typeof findInElement): void {
    const sweep = () => {
      for (let frame = apply(find, root, frames); frame; frame = apply(find, root, frames)) apply(remove, frame, []);
    };
    apply(observe, new Observer(sweep), [root, changes]);
  }

  watch(document, findInDocument);
  Element.prototype.attachShadow = function (this: Element, { mode, delegatesFocus, slotAssignment }) {
    // Never clonable: a copy would not be watched.
    const shadow: ShadowRoot = apply(attachShadow, this, [{ __proto__: null, mode, delegatesFocus, slotAssignment }]);
    watch(shadow, findInShadow);
    return shadow;
  };
  // These parse shadow roots out of markup, past `attachShadow`.
  for (const owner of [Element.prototype, ShadowRoot.prototype, Document, Document.prototype]) {
    for (const name of ['setHTML', 'setHTMLUnsafe', 'parseHTML', 'parseHTMLUnsafe', 'write', 'writeln'])
      Reflect.deleteProperty(owner, name);
  }
}

/** Pictures and players find out a blob's type by themselves; as a document, one without a type does not open. */
function keepBlobsFromOpening(): void {
  const { createObjectURL } = URL;
  const { slice } = Blob.prototype;
  URL.createObjectURL = (blob) => createObjectURL(apply(slice, blob, [0, undefined, 'application/octet-stream']));
}

/** Going to a "javascript:" address can replace the document. Trusted Types are the one hook before that. */
function refuseScriptAddresses(): void {
  const types: { createPolicy(name: string, rules: object): unknown } | undefined = Reflect.get(window, 'trustedTypes');
  if (!types) return;
  types.createPolicy('default', {
    createHTML: (html: string) => html,
    createScript: (script: string, _type: string, sink: string) => (sink === 'Location href' ? null : script),
  });
  const content = "require-trusted-types-for 'script'; trusted-types default";
  document.head.append(
    Object.assign(document.createElement('meta'), { httpEquiv: 'Content-Security-Policy', content }),
  );
}
