import { Building2, Globe, Lock, Users } from 'lucide-react';

const VISIBILITIES = {
  room: {
    icon: Users,
    word: 'Room',
    readers: 'Room members',
    choice: 'Room members',
    hint: 'Everybody who can open this session',
  },
  workspace: {
    icon: Building2,
    word: 'Workspace',
    readers: 'Workspace',
    choice: 'Everyone in the workspace',
    hint: 'Listed for every workspace member',
  },
  public: {
    icon: Globe,
    word: 'Public',
    readers: 'Public link',
    choice: 'Anyone with the link',
    hint: 'No sign-in required',
  },
  private: { icon: Lock, word: 'Private', readers: 'Only you', choice: 'Only you', hint: 'Only you can open it' },
};

/** How a visibility reads in a list (`word`), in the reader (`readers`) and in the share menu (`choice`, `hint`). */
export const visibilityLook = (visibility: keyof typeof VISIBILITIES) => VISIBILITIES[visibility] ?? VISIBILITIES.room;
