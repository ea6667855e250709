import { useEffect, useRef, useState } from 'preact/hooks';

/** A long list is drawn a step at a time. `end` stands after it, and asks for more when it comes near the screen. */
export function useGrowingCount(total: number, step: number) {
  const [count, setCount] = useState(step);
  const mark = useRef<HTMLDivElement>(null);
  const more = count < total;
  useEffect(() => {
    if (!mark.current) return undefined;
    const observer = new IntersectionObserver(
      (entries) => entries.some(({ isIntersecting }) => isIntersecting) && setCount(count + step),
      { root: mark.current.parentElement, rootMargin: '600px 100000px' },
    );
    observer.observe(mark.current);
    return () => observer.disconnect();
  }, [count, more]);
  return { count, end: more && <div ref={mark} /> };
}
