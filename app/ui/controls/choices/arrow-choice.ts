import type { IconName } from '../icon-names.ts';

export interface Choice<Value extends string> {
  value: Value;
  label: string;
  /** In a `Segmented`, it stands in the place of the words. */
  icon?: IconName;
  disabled?: boolean;
}

const steps: Record<string, number> = { ArrowLeft: -1, ArrowUp: -1, ArrowRight: 1, ArrowDown: 1 };

/** The keys of a row of buttons that is one Tab stop: arrows, Home and End move the focus and choose. */
export function chooseByArrow(event: KeyboardEvent & { currentTarget: HTMLElement }): void {
  const buttons = [...event.currentTarget.querySelectorAll<HTMLElement>('button:enabled')];
  const at = buttons.findIndex((button) => button.matches(':focus'));
  const step = steps[event.key];
  const index = step ? (at + step) % buttons.length : { Home: 0, End: -1 }[event.key];
  if (index === undefined) return;
  event.preventDefault();
  buttons.at(index)?.focus();
  buttons.at(index)?.click();
}

/** The chosen one, or the first that can be chosen. */
export function tabStop<Value extends string>(
  options: readonly Choice<Value>[],
  value: Value | undefined,
): Value | undefined {
  const enabled = options.filter(({ disabled }) => !disabled);
  return (enabled.find((option) => option.value === value) ?? enabled[0])?.value;
}
