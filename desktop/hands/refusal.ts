import { type HandsRefusal, handsRefusals } from '../../common/desktop/hands.ts';
import { errorText } from '../../common/errors.ts';

/** The program says no, in words for the agent. */
export class Refusal extends Error {
  constructor(
    readonly code: string,
    message: string,
    readonly wheel?: HandsRefusal['wheel'],
  ) {
    super(message);
  }
}

export function refusalOf(thrown: unknown): HandsRefusal {
  const { code, wheel } = thrown instanceof Refusal ? thrown : { code: 'internal', wheel: undefined };
  return { code, message: errorText(thrown), ...(wheel && { wheel }) };
}

export function personActive(wheel?: HandsRefusal['wheel']): Refusal {
  return new Refusal(handsRefusals.personActive, 'The person is using the computer.', wheel);
}

export function ownWindow(): Refusal {
  return new Refusal(handsRefusals.appBlocked, "Agents don't operate Tamsel's own windows.");
}

export function ownPage(): Refusal {
  return new Refusal(
    handsRefusals.appBlocked,
    "This browser window shows Tamsel's own page, which agents don't operate. Another page or window of the browser is open to them.",
  );
}

export function closedApp(app: string): Refusal {
  return new Refusal(handsRefusals.appBlocked, `"${app || 'This program'}" is not open to computer use.`);
}
