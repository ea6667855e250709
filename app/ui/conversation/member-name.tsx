/** A button where the member has a page to open. */
export function MemberName({ name, onOpen }: { name: string; onOpen?(): void }) {
  return (
    <b class="ellipsis">
      {onOpen ? (
        <button type="button" onClick={onOpen}>
          {name}
        </button>
      ) : (
        name
      )}
    </b>
  );
}
