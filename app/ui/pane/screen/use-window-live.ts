import { useEffect, useState } from 'preact/hooks';
import { listen, together } from '../../controls/listen.ts';

const isLive = () => !document.hidden && document.hasFocus();

/** Whether the person looks at this window now. */
export function useWindowLive(): boolean {
  const [live, setLive] = useState(isLive);
  useEffect(() => {
    const look = () => setLive(isLive());
    return together(
      listen(window, 'focus', look),
      listen(window, 'blur', look),
      listen(document, 'visibilitychange', look),
    );
  }, []);
  return live;
}
