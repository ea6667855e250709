/**
 * The browser has no permission for screens that could be given and taken: it would show one to whatever in the page
 * asks. Frames of other origins get none in any case. Gives what opens and shuts the way.
 */
export function guardScreen(): (allowed: boolean) => void {
  // A page at an insecure address has no devices.
  if (!('MediaDevices' in globalThis)) return () => {};
  let isAllowed = false;
  const devices = MediaDevices.prototype;
  const open = devices.getDisplayMedia;
  devices.getDisplayMedia = async function getDisplayMedia(this: MediaDevices, wanted) {
    if (!isAllowed) throw new DOMException('Permission denied', 'NotAllowedError');
    return Reflect.apply(open, this, [wanted]);
  };
  return (allowed) => void (isAllowed = allowed);
}
