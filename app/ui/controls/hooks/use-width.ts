import type { RefObject } from 'preact';
import { useLayoutEffect, useState } from 'preact/hooks';

/** Nothing before the first measure. */
export function useWidth(element: RefObject<Element | null>): number | undefined {
  const [width, setWidth] = useState<number>();
  useLayoutEffect(() => {
    const measure = () => setWidth(element.current?.clientWidth || undefined);
    const observer = new ResizeObserver(measure);
    if (element.current) observer.observe(element.current);
    return () => observer.disconnect();
  }, []);
  return width;
}
