import './input.css';
import { useLayoutEffect, useRef } from 'preact/hooks';
import { IconButton } from '../button.tsx';
import { Icon } from '../icon.tsx';

interface SearchFieldProps {
  label: string;
  placeholder?: string;
  query: string;
  onQuery(query: string): void;
  onKeyDown?(event: KeyboardEvent): void;
  takesFocus?: boolean;
}

export function SearchField({
  label,
  placeholder = 'Search',
  query,
  onQuery,
  onKeyDown,
  takesFocus,
}: SearchFieldProps) {
  const input = useRef<HTMLInputElement>(null);
  const focus = () => input.current?.focus({ preventScroll: true });
  useLayoutEffect(() => (takesFocus ? focus() : undefined), [takesFocus]);

  function clear(): void {
    onQuery('');
    focus();
  }

  return (
    <div class="input">
      <Icon name="magnifying-glass" size={16} />
      <input
        ref={input}
        type="search"
        aria-label={label}
        placeholder={placeholder}
        autocomplete="off"
        spellcheck={false}
        value={query}
        onInput={(event) => onQuery(event.currentTarget.value)}
        onKeyDown={onKeyDown}
      />
      {query && <IconButton icon="x" iconSize={12} size="small" label="Clear search" onClick={clear} />}
    </div>
  );
}
