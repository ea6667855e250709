import type {
  RequestChoice,
  RequestPlace,
  SecurityRequestView,
} from '../../../../../common/records/security-request.ts';
import { requestOptions } from '../../../../../common/records/security-request.ts';

interface RequestAnswer {
  value: RequestChoice;
  label: string;
  title?: string;
}

/** A folder is named by its last part; the tooltip has the whole path. */
export function requestAnswers(request: Pick<SecurityRequestView, 'capability' | 'place'>): RequestAnswer[] {
  const { place } = request;
  return requestOptions(request).map((option) =>
    place && option.value === 'place'
      ? { ...option, label: `Always: ${placeName(place)}`, title: place.value }
      : option,
  );
}

export function placeName({ kind, value }: RequestPlace): string {
  return (kind === 'folder' && value.split(/[\\/]/).findLast(Boolean)) || value;
}
