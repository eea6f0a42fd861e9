import type { Accounts } from './accounts';
import { type GithubRequest, pageOf, Reply, type Router } from './router';

export interface PullRequest {
  /** Owner and name, such as "team/project". */
  repository: string;
  number: number;
  state: 'open' | 'closed';
  /** The login that opened it. */
  author: string;
  head: string;
  base: string;
  title: string;
  body: string;
}

const repositoryOf = ({ params }: GithubRequest) => `${params.owner}/${params.repo}`;

const asAnswered = ({ repository, author, head, base, ...pull }: PullRequest) => ({
  ...pull,
  html_url: `https://github.com/${repository}/pull/${pull.number}`,
  user: { login: author },
  head: { ref: head },
  base: { ref: base },
});

export function servePulls({ route }: Router, { loginOf }: Accounts) {
  const pulls: PullRequest[] = [];
  const pullsOf = (request: GithubRequest) => pulls.filter(({ repository }) => repository === repositoryOf(request));

  route('GET /repos/:owner/:repo/pulls', (request) => {
    loginOf(request);
    const { state = 'open', head } = request.query;
    const wanted = pullsOf(request)
      .filter((pull) => state === 'all' || pull.state === state)
      .filter((pull) => !head || head === `${request.params.owner}:${pull.head}`);
    return pageOf(wanted, request).map(asAnswered);
  });

  route('POST /repos/:owner/:repo/pulls', (request) => {
    const author = loginOf(request);
    const { head, base, title, body = '' } = request.body;
    const others = pullsOf(request);
    if (others.some((pull) => pull.state === 'open' && pull.head === head)) {
      const message = `A pull request already exists for ${request.params.owner}:${head}.`;
      return new Reply(422, { message: 'Validation Failed', errors: [{ message }] });
    }
    const place = { repository: repositoryOf(request), number: others.length + 1 };
    const pull: PullRequest = { ...place, state: 'open', author, head, base, title, body };
    pulls.push(pull);
    return new Reply(201, asAnswered(pull));
  });

  return { pulls };
}
