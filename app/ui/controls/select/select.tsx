import '../fields/input.css';
import './select.css';
import { useId, useRef, useState } from 'preact/hooks';
import { classes } from '../classes.ts';
import { Icon } from '../icon.tsx';
import { OptionList, type SelectOption } from './option-list.tsx';
import { closedList, selectKeyStep, TypeAhead, typeAheadMatch } from './select-keys.ts';

interface SelectProps<Value extends string> {
  id?: string;
  class?: string;
  label: string;
  value: Value | undefined;
  options: readonly SelectOption<Value>[];
  onChange(value: Value): void;
  disabled?: boolean;
  placeholder?: string;
  /** The platform's own select. */
  native?: boolean;
}

export function Select<Value extends string>(props: SelectProps<Value>) {
  return props.native ? <NativeSelect {...props} /> : <ListSelect {...props} />;
}

function NativeSelect<Value extends string>({
  id,
  class: extra,
  label,
  value,
  options,
  onChange,
  disabled,
}: SelectProps<Value>) {
  function choose(index: number): void {
    if (options[index]) onChange(options[index].value);
  }
  return (
    <span class={classes('native-select', extra)}>
      <select
        id={id}
        class="input"
        aria-label={label}
        value={value}
        disabled={disabled}
        onChange={(event) => choose(event.currentTarget.selectedIndex)}
      >
        {options.map((option) => (
          <option key={option.value} value={option.value} disabled={option.disabled}>
            {option.label}
          </option>
        ))}
      </select>
      <Icon name="caret-down" size={12} />
    </span>
  );
}

function ListSelect<Value extends string>(props: SelectProps<Value>) {
  const { id, class: extra, label, value, options, onChange, disabled, placeholder = 'Choose' } = props;
  const listId = useId();
  const button = useRef<HTMLButtonElement>(null);
  const [typeAhead] = useState(() => new TypeAhead());
  // The highlighted option stays the one that a key chooses while others join the list.
  const [wanted, setWanted] = useState<{ value?: Value }>();
  const active = options.findIndex((option) => option.value === wanted?.value);
  const state = wanted && !disabled && options.length > 0 ? { open: true, active } : closedList;
  const selected = options.findIndex((option) => option.value === value);
  const close = () => setWanted(undefined);
  const openAt = (index: number) => setWanted({ value: options[index]?.value });

  function commit(index: number): void {
    close();
    const option = options[index];
    if (option && !option.disabled && option.value !== value) onChange(option.value);
  }

  function onClick({ detail }: MouseEvent): void {
    button.current?.focus({ preventScroll: true });
    if (options.length === 0) return;
    const byKeyboard = detail === 0;
    if (!state.open) openAt(Math.max(0, selected));
    else if (byKeyboard) commit(state.active);
    else close();
  }

  function onKeyDown(event: KeyboardEvent): void {
    if (/^\S$/u.test(event.key) && !event.ctrlKey && !event.metaKey && !event.altKey) {
      const typed = typeAhead.push(event.key, event.timeStamp);
      const match = typeAheadMatch(
        options.map((option) => option.label),
        typed,
        state.open ? state.active : selected,
      );
      if (match >= 0) openAt(match);
      consume(event);
      return;
    }
    const step = selectKeyStep(state, event, options.length, selected);
    if (step.handled) consume(event);
    if (step.commit) commit(step.state.active);
    else if (step.handled) step.state.open ? openAt(step.state.active) : close();
  }

  return (
    <>
      <button
        ref={button}
        id={id}
        type="button"
        class={classes('input select', extra)}
        role="combobox"
        aria-label={label}
        aria-haspopup="listbox"
        aria-expanded={state.open}
        aria-controls={state.open ? listId : undefined}
        aria-activedescendant={state.open ? `${listId}-${state.active}` : undefined}
        disabled={disabled}
        onClick={onClick}
        onKeyDown={onKeyDown}
      >
        <span class={classes('ellipsis', selected < 0 && 'empty')}>{options[selected]?.label ?? placeholder}</span>
        <Icon name="caret-down" size={12} />
      </button>
      {state.open && button.current && (
        <OptionList
          id={listId}
          label={label}
          button={button.current}
          options={options}
          selected={selected}
          active={state.active}
          onActive={openAt}
          onCommit={commit}
          onClose={close}
        />
      )}
    </>
  );
}

function consume(event: Event): void {
  event.preventDefault();
  event.stopPropagation();
}
