"""Votes on published files, and the ranking that they give."""

import collections

from core.area import Area, Result, command, handles
from kit.values import Fixed, u64

from .workshop import texts

SUMMARY, VOTE, OWN_VOTES, RANKING = 8503, 8507, 8509, 8511  # The reply to each has the next id.
NO_VOTE, FOR, AGAINST = range(3)
NEWEST_FIRST = 1  # a query type; all others rank by score


class WorkshopVotes(Area):
    """Each account has one vote on an item. The score is the share of the votes that are for it."""

    def start(self):
        self.votes = collections.defaultdict(dict)  # by item id and account

    def _score(self, item):
        votes = list(self.votes[item.id].values())
        return votes.count(FOR) / len(votes) if votes else 0

    def _summary(self, item):
        votes = list(self.votes[item.id].values())
        counts = {2: votes.count(FOR), 3: votes.count(AGAINST), 4: item.reports}
        return {1: u64(item.id), **counts, 5: Fixed("f32", self._score(item))}

    def _items_in(self, request):
        items = self.service.workshop.items
        return [items[each.number(1)] for each in request.fields.messages(1) if each.number(1) in items]

    @handles(VOTE)
    def on_vote(self, request):
        if item := self.service.workshop.item_for(request, 1):
            self.votes[item.id][request.session.account] = FOR if request.fields.number(2) else AGAINST
            request.reply(VOTE + 1, {1: Result.OK})

    @handles(SUMMARY)
    def on_summary(self, request):
        request.reply(SUMMARY + 1, {1: Result.OK, 2: [self._summary(item) for item in self._items_in(request)]})

    @handles(OWN_VOTES)
    def on_own_votes(self, request):
        account = request.session.account
        votes = [{1: u64(item.id), 2: self.votes[item.id].get(account, NO_VOTE)} for item in self._items_in(request)]
        request.reply(OWN_VOTES + 1, {1: Result.OK, 2: votes})

    @handles(RANKING)
    def on_ranking(self, request):
        workshop, fields = self.service.workshop, request.fields
        required = {*texts(fields, 6), *texts(fields, 7)}
        items = workshop.visible(request.session.account, fields.number(1))
        items = [item for item in items if required.issubset(item.tags)]
        items.sort(key=(lambda item: item.id) if fields.number(2) == NEWEST_FIRST else self._score, reverse=True)
        workshop.reply_with_page(request, [self._summary(item) for item in items], fields.number(3), fields.number(5))

    @command
    def workshop_vote(self, who: str, item_id: int, is_for: bool):
        """Casts a vote, as on the web site."""
        self.votes[item_id][self.service.accounts[who]] = FOR if is_for else AGAINST
