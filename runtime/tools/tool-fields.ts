import { is } from '../../common/fields/is.ts';

/** A tool's text argument that may not be empty. */
export function filledText(max?: number) {
  return is.text(max).schema({ minLength: 1 });
}

export const effortField = is.oneOf(['low', 'medium', 'high', 'xhigh', 'max']).maybe();
