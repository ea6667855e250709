import { Button } from '../../../controls/button.tsx';
import { openOutside } from '../../../foundation/platform.ts';

/** For a page that cannot be seen here. */
export function OpenOutsideButton({ url }: { url: string }) {
  return <Button onClick={() => openOutside(url)}>Open in system browser</Button>;
}
