import { compactLayout, onPhone } from '../../foundation/layout.ts';
import { isPcWindow } from '../../foundation/platform.ts';

export function savedOfflineText(): string {
  const browser = onPhone() || compactLayout.peek() ? 'on this phone' : 'in this browser';
  return `Saved ${isPcWindow ? 'in this window' : browser} – it goes by itself as soon as there is a connection.`;
}
