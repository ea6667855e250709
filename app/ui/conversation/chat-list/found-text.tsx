import { SearchMarks } from '../../controls/search-marks.tsx';
import { previewAroundMatch } from './around-match.ts';

interface FoundTextProps {
  text: string;
  query: string;
  /** It may begin shortly before what was found. */
  cut?: boolean;
}

export function FoundText({ text, query, cut }: FoundTextProps) {
  return <SearchMarks text={cut ? previewAroundMatch(text, query) : text} query={query} />;
}
