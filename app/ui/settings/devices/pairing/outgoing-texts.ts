import { whatJoiningShares } from '../../../../../common/devices/crossing-texts.ts';
import { groupDigits } from '../../../../../common/devices/pair-code.ts';
import type { OutgoingRequest } from '../../../../../common/records/pairing.ts';
import { presentTexts } from '../../../../../common/text/present-texts.ts';

interface OutgoingTexts {
  title: string;
  hint: string;
  tone?: 'ok' | 'error';
}

/** Beside the name by which this device's person asks. */
export const joinsAsHint =
  'The device that accepts sees it and makes you a person of the company, whose owner can read what you write to anybody there';

/** What became of this device's request to join. */
export function outgoingTexts(request: OutgoingRequest): OutgoingTexts {
  const { status, kind, typed, code, name, owner } = request;
  const company = companyLabel(request);
  const reason = request.reason?.trim();
  const because = reason ? `: ${reason}` : '';
  switch (status) {
    case 'confirm':
      return {
        title: `An agent asks to join ${company} with this device`,
        hint: 'Say yes only if this device should join – the code shows after it',
      };
    case 'waiting':
      return {
        title: kind ? `Joining ${company}` : `Looking for ${groupDigits(typed)}…`,
        hint: !code
          ? 'Asking a device of the company…'
          : presentTexts([
              'Accept on a device of the company when it shows the same code',
              owner && `${owner}’s device ${name} has answered`,
            ]).join(' · '),
      };
    case 'compare':
      return {
        title: `Did ${request.acceptedAt ?? 'the device that accepted'} show this code too?`,
        hint: presentTexts([
          request.joinsAs && whatJoiningShares(request.joinsAs, request.leader || 'The company’s owner'),
          'Say yes only if it did',
          `this device joins ${company}`,
          owner && `let in by ${owner}’s device ${name}`,
        ]).join(' · '),
      };
    case 'joining':
      return { title: `Joining ${company}…`, hint: 'This takes a moment' };
    case 'accepted':
      return { title: `Joined ${company}`, hint: reason || 'This device is part of the company now', tone: 'ok' };
    case 'declined':
      return { title: `Not accepted${because}`, hint: 'A device of the company declined this one', tone: 'error' };
    case 'expired':
      return {
        title: reason || 'Nobody accepted in time',
        hint: 'Enter the code again and accept within a few minutes',
        tone: 'error',
      };
    case 'cancelled':
      return { title: 'Cancelled', hint: 'A Company ID, or a person’s My ID to join as one of their devices' };
    default:
      status satisfies 'failed';
      return {
        title: `Could not join${because}`,
        hint: 'Check the code, and that a device of the company is on',
        tone: 'error',
      };
  }
}

function companyLabel({ company, kind, person }: OutgoingRequest): string {
  const label = company?.trim() || 'the company';
  // Of a Company ID, the other side says whose device this becomes.
  if (kind !== 'personal' && !person) return label;
  return `${label} as a device of ${person?.trim() || 'the person whose My ID you entered'}`;
}
