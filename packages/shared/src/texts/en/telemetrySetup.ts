export const telemetrySetup = {
  title: 'Help us fix what breaks?',
  subtitle:
    'When Halvek Evu hits a bug on your machine, we only ever learn about it if your machine tells us. That is your call, and nothing is pre-selected here.',
  whatWeSend:
    'If you say yes: the error itself, where in our code it happened, the app version and your operating system.',
  whatWeNever:
    'Whatever you answer: your prompts, your code, terminal output, file contents, file paths and API keys are never sent. They are stripped before anything leaves your machine.',
  changeLater: 'You can change this at any time in Settings. Say no and the reporting SDK is never even loaded.',
  yes: 'Yes, send error reports',
  no: 'No, send nothing',
  error: 'Could not save your answer. Please try again.',
} as const;
