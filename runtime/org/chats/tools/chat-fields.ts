import { is } from '../../../../common/fields/is.ts';
import { filledText } from '../../../tools/tool-fields.ts';

export const maxLineChars = 60_000;

export const chatIdField = is.text().maybe().about('Default this chat.');

export const memberListField = is.list(filledText(200), 30);
