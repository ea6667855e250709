export const effortLevels = ['none', 'low', 'medium', 'high', 'xhigh', 'max'] as const;
