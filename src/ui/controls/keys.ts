/** Arrow keys in reading order: from right to left, then down. */

const steps: Partial<Record<string, number>> = { ArrowLeft: 1, ArrowRight: -1 };

/** 1 for the key that leads on, -1 for the one that leads back, 0 for every other. */
export const readingStep = (key: string): number => steps[key] ?? 0;
