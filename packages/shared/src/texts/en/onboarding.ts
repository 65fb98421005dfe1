export const onboarding = {
  welcome: 'A team of AIs builds it right in front of you.',
  subtitle: 'Open a project folder and spawn your first pane. Every agent runs on the CLI and login you already have.',
  pick: 'Open a folder',
  recent: 'Recent workspaces',
  checklist: 'First steps',
  step1: 'Open a project',
  step2: 'Create a mission',
  step3: 'Follow the agents',
  skip: 'Skip',
  intro: {
    aria: 'Welcome to Halvek Evu',
    skip: 'Skip introduction',
    back: 'Back',
    next: 'Next',
    start: 'Start my journey',
    progress: 'Introduction progress',
    kicker: 'Your guide · {{current}} of {{total}}',
    slides: {
      '0': {
        title: 'A calm command center for ambitious work.',
        body: 'Halvek Evu turns a goal into a visible team effort. You set the direction; agents do focused work in the open.',
        detail: 'Every decision, terminal, board card, and piece of evidence stays close to the work.',
      },
      '1': {
        title: 'Start with a Workspace.',
        body: 'A Workspace is your project folder: its code, conventions, and useful context live together here.',
        detail:
          'Open a local folder whenever you are ready. Halvek learns the shape of the project without moving your files.',
      },
      '2': {
        title: 'A Mission gives the work a clear outcome.',
        body: 'Describe the result you want. The Maestro turns it into a plan and delegates; it coordinates the work but never writes code itself.',
        detail: 'That separation makes the plan easy to inspect before specialists begin.',
      },
      '3': {
        title: 'Your Squad brings the right perspectives.',
        body: 'Pilots, builders, reviewers, and specialists can work together across providers and models.',
        detail: 'Choose the team for the job. Each agent owns a narrow, reviewable slice of the mission.',
      },
      '4': {
        title: 'Panes are work you can watch.',
        body: 'Each agent gets a live terminal pane. See its thinking, commands, and output while it works in your project.',
        detail: 'You can guide an agent at any time instead of waiting behind a black box.',
      },
      '5': {
        title: 'The Board makes quality visible.',
        body: 'Cards move from Backlog to Building, Waiting for QA, Testing, and Done — with evidence attached along the way.',
        detail: 'The flow makes handoffs and verification explicit, so a task is not merely ‘finished’.',
      },
      '6': {
        title: 'Skills and Memory preserve the good parts.',
        body: 'Skills package repeatable expertise. Project Memory keeps decisions and context available for the next mission.',
        detail: 'The team gets more consistent without forcing you to repeat the same briefing.',
      },
      '7': {
        title: 'Talk to Halvek when typing is not enough.',
        body: 'Use the voice bar to send a direction to a focused agent or the Maestro, right from the cockpit.',
        detail: 'Voice is an alternate path into the same visible, reviewable workflow.',
      },
      '8': {
        title: 'Your first journey starts with one real goal.',
        body: 'Open a workspace, create a mission, watch the plan become live panes, and follow it through QA.',
        detail: 'A small checklist will stay nearby and celebrate each meaningful milestone.',
      },
    },
    visual: {
      brief: 'Brief',
      plan: 'Plan',
      ship: 'Ship',
      boardBacklog: 'Backlog',
      boardBuilding: 'Building',
      boardQa: 'QA',
      boardDone: 'Done',
      journeyWorkspace: 'Workspace',
      journeyMission: 'Mission',
      journeyEvidence: 'Evidence',
      maestro: {
        plan: 'Plan',
        delegate: 'Delegate',
        review: 'Review',
      },
      squad: {
        pilot: 'Pilot',
        builder: 'Builder',
        reviewer: 'Reviewer',
      },
      panes: {
        maestro: 'maestro',
        agentCode: 'agent · build',
        agentTest: 'agent · test',
        agentReview: 'agent · review',
      },
      workspace: {
        project: 'your-project',
        src: 'src',
        packages: 'packages',
        readme: 'README.md',
        packageJson: 'package.json',
      },
      memory: {
        architecture: 'Architecture decisions',
        conventions: 'Project conventions',
        context: 'Useful context',
      },
    },
  },
  tour: {
    guide: 'Guided tour',
    replayTitle: 'Guided tour',
    replayHint: 'Take a quick tour of the cockpit whenever you need a refresher.',
    replay: 'Replay guided tour',
    controls: {
      skip: 'Skip tour',
      back: 'Back',
      next: 'Next',
      finish: 'Finish',
      step: '{{current}} of {{total}}',
    },
    steps: {
      welcome: {
        title: 'Welcome to your cockpit',
        body: 'This is where a mission becomes visible work. Let’s meet the controls that keep you in charge.',
      },
      'workspace-bar': {
        title: 'Your workspace is always in reach',
        body: 'Switch projects, open a workspace, and keep the active folder clear while your team works.',
      },
      'mission-sidebar': {
        title: 'Missions give the team direction',
        body: 'Select a mission to see its work, or use this area to keep several goals moving deliberately.',
      },
      'new-mission': {
        title: 'Create the first real goal',
        body: 'Describe the outcome you want. The Maestro will plan and delegate it — it coordinates, it does not write the code.',
      },
      'pane-grid': {
        title: 'Watch the work happen live',
        body: 'Every agent works in a pane you can inspect. Step in with direction whenever the mission needs your judgment.',
      },
      'mission-board': {
        title: 'Follow the proof, not just the promise',
        body: 'The Board tracks work through QA and testing, with evidence attached where it matters.',
      },
      'cockpit-tabs': {
        title: 'Choose the right view',
        body: 'Switch between live terminals, the mission board, and skill review without losing the mission context.',
      },
      'voice-bar': {
        title: 'Give direction by voice',
        body: 'Send a spoken instruction to the focused agent or directly to the Maestro.',
      },
      settings: {
        title: 'Make Halvek your own',
        body: 'Settings hold your models, providers, language, voice, and a replay of this guide.',
      },
      finish: {
        title: 'You are ready to lead the first journey',
        body: 'Start with a small, real mission. The checklist will keep the next useful action close by.',
      },
    },
  },
  journey: {
    title: 'Your first journey',
    label: '{{done}} of {{total}} milestones',
    collapse: 'Collapse checklist',
    dismiss: 'Dismiss checklist',
    showMe: 'Show me',
    completeTitle: 'First journey complete',
    completeBody: 'You guided a mission from workspace to evidence. Your next goal can be bigger.',
    workspaceOpened: {
      title: 'Open your workspace',
      hint: 'Your project folder is the starting point.',
    },
    missionCreated: {
      title: 'Create a mission',
      hint: 'Turn the outcome you want into a clear mission.',
    },
    maestroPlanned: {
      title: 'Let the Maestro make a plan',
      hint: 'Review the plan before specialists get to work.',
    },
    firstPaneLive: {
      title: 'See your first agent live',
      hint: 'Watch a pane work and guide it when needed.',
    },
    cardInQa: {
      title: 'Send work through QA',
      hint: 'Follow the board and inspect the evidence.',
    },
    missionFinished: {
      title: 'Finish a mission',
      hint: 'Close the loop with tested, visible work.',
    },
  },
} as const;
