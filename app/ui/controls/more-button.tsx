import { Button } from './button.tsx';

/** Ends a list that goes on behind what is shown. */
export function MoreButton({ onClick }: { onClick(): void }) {
  return (
    <Button variant="ghost" onClick={onClick}>
      Show more
    </Button>
  );
}
