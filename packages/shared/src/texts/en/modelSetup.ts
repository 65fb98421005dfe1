export const modelSetup = {
  title: "Pick the maestro's default model",
  subtitle:
    "Choose the model that plans and delegates your missions. Skip to keep each CLI's own default — nothing is pre-selected for you.",
  detecting: 'Detecting installed CLIs…',
  notInstalled: 'Not installed',
  needsSetup: 'Needs first-run setup',
  cost: { high: 'high cost', medium: 'medium cost', low: 'low cost' },
  confirm: 'Use this model',
  skip: 'Skip — keep the CLI default',
} as const;
