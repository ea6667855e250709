/** Follows other words. Nothing until the pace is known. */
export function Pace({ wpm }: { wpm?: number }) {
  if (wpm === undefined) return null;
  return (
    <>
      {' · '}
      <span title="Words per minute">{wpm} wpm</span>
    </>
  );
}
