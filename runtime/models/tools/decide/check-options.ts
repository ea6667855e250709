import { throwBadRequest } from '../../../../common/errors.ts';
import { cutText } from '../../../../common/text/cut-text.ts';
import { noneOption } from '../../decisions/decision.ts';

/** The options by the text in which they go out. Refuses those that the decision model could not tell apart. */
export function checkOptions(options: readonly (string | number)[]): Map<string, string | number> {
  const byLowerCase = new Map<string, { text: string; option: string | number }>();
  for (const given of options) {
    const text = String(given).trim();
    if (!text) continue;
    const option = typeof given === 'number' ? given : text;
    const twin = byLowerCase.get(text.toLowerCase());
    if (!twin) byLowerCase.set(text.toLowerCase(), { text, option });
    else if (typeof twin.option !== typeof option) {
      throwBadRequest(`The number ${text} and text "${text}" have the same label. Make the options distinct.`);
    } else if (twin.text !== text) {
      throwBadRequest(
        `"${cutText(twin.text, 80)}" and "${cutText(text, 80)}" differ only in case, so the decision model cannot tell them apart. Make the options distinct.`,
      );
    }
  }
  if (byLowerCase.size < 2) throwBadRequest('Give at least two different options.');
  if (byLowerCase.has(noneOption)) {
    throwBadRequest('Leave out "none": the decision model can always answer that none of the options fits.');
  }
  return new Map([...byLowerCase.values()].map(({ text, option }) => [text, option]));
}
