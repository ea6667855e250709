import { paidFallbackAllowed } from '../../../common/models/accounts/paid-use.ts';
import { paidStepRefusalText } from '../../../common/models/accounts/paid-use-texts.ts';
import type { Services } from '../../services.ts';
import type { AppTool } from './app-tool.ts';

/** Nothing when the tool may cost what it costs. */
export function priceRefusal(
  { app, title, price, priceText }: AppTool,
  { settings }: Pick<Services, 'settings'>,
): string | undefined {
  if (price === 'unreadable') {
    return `${app}'s ${title} has a price in <data>/connectors/mcp.json that cannot be read, so it does not run; connectors/status.json says what to fix.`;
  }
  if (price === undefined || paidFallbackAllowed(settings)) return undefined;
  return paidStepRefusalText(`${app}'s ${title} costs ${priceText}`);
}
