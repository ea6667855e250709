import './member-name.css';

/** A button where the member has a page to open. */
export function MemberName({ name, onOpen }: { name: string; onOpen?(): void }) {
  if (!onOpen) return <b class="ellipsis">{name}</b>;
  return (
    <b class="member-name">
      <button type="button" class="touch-target" onClick={onOpen}>
        <span class="ellipsis">{name}</span>
      </button>
    </b>
  );
}
