import '../devices.css';

/** Four digits that both devices show. */
export function MatchCode({ code }: { code: string }) {
  return (
    <b class="match-code" role="img" aria-label={`Code ${[...code].join(' ')}`}>
      {code}
    </b>
  );
}
