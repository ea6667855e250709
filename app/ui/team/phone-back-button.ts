import { compactLayout } from '../foundation/layout.ts';
import { goBack } from '../foundation/routes/go-back.ts';
import type { Cell } from '../frame/header/cells.ts';
import { backButton } from '../frame/header/cells.ts';

export function phoneBackButton(): Cell | undefined {
  return compactLayout.value ? backButton(goBack) : undefined;
}
