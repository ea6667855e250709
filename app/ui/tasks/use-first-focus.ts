import { useEffect, useRef } from 'preact/hooks';

/** The ref of a form whose first field takes the focus when the form appears. */
export function useFirstFocus<Form extends HTMLElement>() {
  const form = useRef<Form>(null);
  useEffect(() => form.current?.querySelector<HTMLElement>('input, textarea')?.focus(), []);
  return form;
}
