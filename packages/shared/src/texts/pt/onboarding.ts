import type { onboarding as en } from '../en/onboarding.ts';
import type { Translation } from '../translation.ts';

export const onboarding: Translation<typeof en> = {
  welcome: 'Um time de IAs constrói bem na sua frente.',
  subtitle: 'Abra a pasta de um projeto e suba seu primeiro pane. Cada agente roda no CLI e no login que você já tem.',
  pick: 'Abrir uma pasta',
  recent: 'Workspaces recentes',
  checklist: 'Primeiros passos',
  step1: 'Abra um projeto',
  step2: 'Crie uma missão',
  step3: 'Acompanhe os agentes',
  skip: 'Pular',
  intro: {
    aria: 'Boas-vindas ao Halvek Evu',
    skip: 'Pular introdução',
    back: 'Voltar',
    next: 'Avançar',
    start: 'Começar minha jornada',
    progress: 'Progresso da introdução',
    kicker: 'Seu guia · {{current}} de {{total}}',
    slides: {
      '0': {
        title: 'Um centro de comando calmo para trabalho ambicioso.',
        body: 'O Halvek Evu transforma um objetivo em um esforço de time que você enxerga. Você dá a direção; os agentes fazem o trabalho focado às claras.',
        detail: 'Cada decisão, terminal, card do quadro e evidência fica perto do trabalho.',
      },
      '1': {
        title: 'Comece com um Workspace.',
        body: 'Um Workspace é a pasta do seu projeto: o código, as convenções e o contexto útil vivem juntos aqui.',
        detail: 'Abra uma pasta local quando quiser. O Halvek aprende o formato do projeto sem mover seus arquivos.',
      },
      '2': {
        title: 'Uma Missão dá ao trabalho um resultado claro.',
        body: 'Descreva o resultado que você quer. O Maestro transforma isso em um plano e delega; ele coordena o trabalho, mas nunca escreve código.',
        detail: 'Essa separação deixa o plano fácil de conferir antes de os especialistas começarem.',
      },
      '3': {
        title: 'Seu Squad traz as perspectivas certas.',
        body: 'Pilotos, construtores, revisores e especialistas podem trabalhar juntos, com provedores e modelos diferentes.',
        detail: 'Escolha o time para o trabalho. Cada agente cuida de uma parte pequena e revisável da missão.',
      },
      '4': {
        title: 'Panes são trabalho que você acompanha.',
        body: 'Cada agente ganha um pane de terminal ao vivo. Veja o raciocínio, os comandos e a saída enquanto ele trabalha no seu projeto.',
        detail: 'Você pode orientar um agente a qualquer momento, em vez de esperar diante de uma caixa-preta.',
      },
      '5': {
        title: 'O Quadro deixa a qualidade visível.',
        body: 'Os cards vão de Backlog para Em andamento, Aguardando QA, Em teste e Concluído — com evidências anexadas pelo caminho.',
        detail:
          'O fluxo deixa as passagens de bastão e a verificação explícitas, para que uma tarefa não esteja só ‘terminada’.',
      },
      '6': {
        title: 'Skills e Memória preservam o que deu certo.',
        body: 'Skills empacotam conhecimento que se repete. A Memória do projeto guarda decisões e contexto para a próxima missão.',
        detail: 'O time fica mais consistente sem obrigar você a repetir o mesmo briefing.',
      },
      '7': {
        title: 'Fale com o Halvek quando digitar não basta.',
        body: 'Use a barra de voz para dar uma direção ao agente em foco ou ao Maestro, direto do cockpit.',
        detail: 'A voz é outro caminho para o mesmo fluxo visível e revisável.',
      },
      '8': {
        title: 'Sua primeira jornada começa com um objetivo de verdade.',
        body: 'Abra um workspace, crie uma missão, veja o plano virar panes ao vivo e acompanhe tudo até o QA.',
        detail: 'Uma pequena lista de etapas fica por perto e comemora cada marco importante.',
      },
    },
    visual: {
      brief: 'Brief',
      plan: 'Plano',
      ship: 'Entrega',
      boardBacklog: 'Backlog',
      boardBuilding: 'Em andamento',
      boardQa: 'QA',
      boardDone: 'Concluído',
      journeyWorkspace: 'Workspace',
      journeyMission: 'Missão',
      journeyEvidence: 'Evidência',
      maestro: {
        plan: 'Planejar',
        delegate: 'Delegar',
        review: 'Revisar',
      },
      squad: {
        pilot: 'Piloto',
        builder: 'Construtor',
        reviewer: 'Revisor',
      },
      panes: {
        maestro: 'maestro',
        agentCode: 'agente · build',
        agentTest: 'agente · teste',
        agentReview: 'agente · revisão',
      },
      workspace: {
        project: 'seu-projeto',
        src: 'src',
        packages: 'packages',
        readme: 'README.md',
        packageJson: 'package.json',
      },
      memory: {
        architecture: 'Decisões de arquitetura',
        conventions: 'Convenções do projeto',
        context: 'Contexto útil',
      },
    },
  },
  tour: {
    guide: 'Tour guiado',
    replayTitle: 'Tour guiado',
    replayHint: 'Faça um tour rápido pelo cockpit sempre que quiser relembrar.',
    replay: 'Refazer o tour guiado',
    controls: {
      skip: 'Pular tour',
      back: 'Voltar',
      next: 'Avançar',
      finish: 'Concluir',
      step: '{{current}} de {{total}}',
    },
    steps: {
      welcome: {
        title: 'Boas-vindas ao seu cockpit',
        body: 'É aqui que uma missão vira trabalho visível. Vamos conhecer os controles que deixam você no comando.',
      },
      'workspace-bar': {
        title: 'Seu workspace está sempre à mão',
        body: 'Troque de projeto, abra um workspace e tenha sempre clara a pasta ativa enquanto seu time trabalha.',
      },
      'mission-sidebar': {
        title: 'Missões dão direção ao time',
        body: 'Selecione uma missão para ver o trabalho dela, ou use esta área para manter vários objetivos andando com método.',
      },
      'new-mission': {
        title: 'Crie o primeiro objetivo de verdade',
        body: 'Descreva o resultado que você quer. O Maestro planeja e delega — ele coordena, não escreve o código.',
      },
      'pane-grid': {
        title: 'Veja o trabalho acontecer ao vivo',
        body: 'Cada agente trabalha em um pane que você pode inspecionar. Entre com uma direção sempre que a missão precisar do seu julgamento.',
      },
      'mission-board': {
        title: 'Acompanhe a prova, não só a promessa',
        body: 'O Quadro acompanha o trabalho pelo QA e pelos testes, com evidências anexadas onde importa.',
      },
      'cockpit-tabs': {
        title: 'Escolha a visão certa',
        body: 'Alterne entre os terminais ao vivo, o quadro da missão e a revisão de skills sem perder o contexto da missão.',
      },
      'voice-bar': {
        title: 'Dê a direção por voz',
        body: 'Envie uma instrução falada ao agente em foco ou direto ao Maestro.',
      },
      settings: {
        title: 'Deixe o Halvek do seu jeito',
        body: 'As Configurações guardam seus modelos, provedores, idioma, voz e o botão para refazer este tour.',
      },
      finish: {
        title: 'Você já pode liderar a primeira jornada',
        body: 'Comece com uma missão pequena e real. A lista de etapas mantém a próxima ação útil por perto.',
      },
    },
  },
  journey: {
    title: 'Sua primeira jornada',
    label: '{{done}} de {{total}} marcos',
    collapse: 'Recolher a lista',
    dismiss: 'Dispensar a lista',
    showMe: 'Me mostre',
    completeTitle: 'Primeira jornada concluída',
    completeBody: 'Você guiou uma missão do workspace até a evidência. Seu próximo objetivo pode ser maior.',
    workspaceOpened: {
      title: 'Abra seu workspace',
      hint: 'A pasta do seu projeto é o ponto de partida.',
    },
    missionCreated: {
      title: 'Crie uma missão',
      hint: 'Transforme o resultado que você quer em uma missão clara.',
    },
    maestroPlanned: {
      title: 'Deixe o Maestro fazer um plano',
      hint: 'Revise o plano antes de os especialistas começarem.',
    },
    firstPaneLive: {
      title: 'Veja seu primeiro agente ao vivo',
      hint: 'Acompanhe um pane trabalhando e oriente quando precisar.',
    },
    cardInQa: {
      title: 'Leve o trabalho ao QA',
      hint: 'Acompanhe o quadro e confira as evidências.',
    },
    missionFinished: {
      title: 'Conclua uma missão',
      hint: 'Feche o ciclo com trabalho testado e visível.',
    },
  },
};
